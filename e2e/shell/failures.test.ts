import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { globSync } from 'node:fs'
import { mkdir, mkdtemp, readFile, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { startVirtualDisplay, type VirtualDisplay } from '@orvelle/shell/virtual-display.ts'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest'
import { findProcesses, removeWithProcesses } from '../application.ts'
import { inputOn } from '../fixtures/input.ts'

let screen: VirtualDisplay
let folder: string
beforeAll(async () => (screen = await startVirtualDisplay()))
afterAll(() => screen.stop())
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'orvelle-failures-'))
  return () => removeWithProcesses(folder)
})

/** An application with one window, whose page stores the text. */
function start(env: Record<string, string> = {}, ...text: string[]) {
  const program = path.join(import.meta.dirname, '../fixtures/shell/one-window.ts')
  const child = spawn(process.execPath, [program, folder, ...text], {
    env: { ...process.env, DISPLAY: screen.display, ...env },
  })
  onTestFinished(() => void child.kill('SIGKILL'))
  let output = ''
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (text) => (output += String(text)))
  return {
    end: () => child.kill('SIGTERM'),
    ended: once(child, 'close').then(([code]) => ({ code: code as number | null, output })),
    engine: async () => {
      while (!output.includes('engine ')) await once(child.stdout, 'data')
      return Number(/engine (\d+)/.exec(output)![1])
    },
  }
}

const leftOver = () => spawnSync('pgrep', ['-f', folder], { encoding: 'utf8' }).stdout

test.each([
  [{ ORVELLE_CHROMIUM: '/missing' }, "Chromium can't be started as /missing."],
  [{ PATH: '/missing' }, 'Chromium is not installed.'],
  [{ ORVELLE_CHROMIUM: '/bin/cat' }, 'ended at its start with code 1. Its last messages were:\n/bin/cat: '],
  [{ DISPLAY: ':9999' }, "The display :9999 can't be reached"],
  [{ DISPLAY: '' }, 'There is no display: the environment variable DISPLAY is not set'],
])('with %o the application exits and says why', async (env, message) => {
  const { code, output } = await start(env).ended
  expect(output).toContain(message)
  expect(code).toBe(1)
  expect(leftOver()).toBe('')
})

test('a folder belongs to one instance, which exits with its Chromium and leaves nothing behind', async () => {
  const first = start()
  const engine = await first.engine()
  const second = await start().ended
  expect(second.output).toContain(`The folder ${folder} is in use by another instance of the application`)
  expect(second.code).toBe(1)

  process.kill(engine, 'SIGKILL')
  const { code, output } = await first.ended
  expect(output).toContain('has ended, and the application with it')
  expect(code).toBe(1)
  await expect.poll(leftOver).toBe('')
})

test('what a page has just stored outlasts a quit, however slow the browser and its storage process are', async () => {
  const application = start({}, 'a new sign-in')
  const engine = await application.engine()
  const [storage] = findProcesses(folder).filter((line) => line.includes('storage.mojom'))
  const pids = [engine, parseInt(storage!)]
  for (const pid of pids) process.kill(pid, 'SIGSTOP')
  application.end()
  await sleep(600) // Signals that come closer together count as one, and only the second doesn't wait for the window.
  application.end()
  await sleep(4000)
  for (const pid of pids) {
    process.kill(pid, 'SIGCONT')
    await sleep(1000)
  }
  await application.ended
  const profile = path.join(folder, 'engine/Default')
  expect(JSON.parse(await readFile(path.join(profile, 'Preferences'), 'utf8'))).toMatchObject({
    profile: { exit_type: 'Normal' },
  })
  const files = globSync('Local Storage/leveldb/*', { cwd: profile })
  const contents = await Promise.all(files.map((file) => readFile(path.join(profile, file), 'latin1')))
  expect(contents.join()).toContain('a new sign-in')
})

test("after a power cut Chromium doesn't tell the user that its files were cut off", async () => {
  const profile = path.join(folder, 'engine/Default')
  await mkdir(profile, { recursive: true })
  await writeFile(path.join(profile, 'History'), 'SQLite format 3')
  await start({}, 'text').engine() // By then, Chromium would have told.
  await expect.poll(inputOn(screen.display).shownWindows).toEqual(['Plain'])
})

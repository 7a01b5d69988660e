import { readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { Shell } from './shell.ts'

function startShell(variables: Record<string, string> = {}) {
  const seen = { output: '', hasExited: false, acknowledges: true }
  const listener = {
    onOutput(text: string) {
      seen.output += text
      if (seen.acknowledges) shell.acknowledge()
    },
    onExit: () => (seen.hasExited = true),
    onScreenError(error: unknown) {
      throw error
    },
  }
  const environment = { SHELL: '/bin/sh', HOME: '/usr', PATH: '/usr/bin:/bin', ...variables }
  const shell = new Shell({ cols: 80, rows: 24 }, listener, environment)
  onTestFinished(() => shell.hangUp())
  const printed = (pattern: RegExp) => expect.poll(() => seen.output).toMatch(pattern)
  return { shell, seen, printed }
}

function isRunning(pid: string): boolean {
  try {
    return !/\) Z /.test(readFileSync(`/proc/${pid}/stat`, 'utf8'))
  } catch {
    return false
  }
}

test("starts at home with the user's variables and none of the application's, and follows a resize", async () => {
  const { shell, seen, printed } = startShell({
    EDITOR: 'vi',
    ORVELLE_AUTH_ENCRYPTION_KEY: 'secret',
    npm_config_registry: 'secret',
    PATH: '/secret/node_modules/.bin:/usr/bin:/bin',
  })
  shell.resize({ cols: 100, rows: 30 })
  shell.write('env; stty size\r')
  await printed(/30 100/)
  for (const line of [
    'PWD=/usr',
    'EDITOR=vi',
    'TERM=xterm-256color',
    'COLORTERM=truecolor',
    'PAIRSHELL_SHELL=/bin/sh',
  ]) {
    expect(seen.output).toContain(line)
  }
  expect(seen.output).not.toContain('secret')
})

test("inherits no descriptor but its terminal, not even an earlier shell's", async () => {
  startShell()
  const { shell, seen, printed } = startShell()
  shell.write('readlink /proc/$$/fd/*; echo status$?\r')
  await printed(/status\d/)
  const files = new Set(seen.output.match(/\/dev\/\S+|\w+:\[.*\]/g))
  files.delete('/dev/tty') // The shell opens this one itself.
  expect([...files]).toEqual([expect.stringMatching(/^\/dev\/pts\/\d+$/)])
})

test('takes a long paste while the program is waiting to print, and loses none of it', async () => {
  const { shell, printed } = startShell()
  shell.write('stty raw -echo; echo ready$?; head -c 500000 | tee /dev/tty | wc -c\r')
  await printed(/ready0/)
  shell.write('é'.repeat(250_000))
  await printed(/é500000\n/)
})

test("passes a click's numbers as bytes", async () => {
  const { shell, printed } = startShell()
  shell.write('stty raw -echo; echo ready$?; head -c 6 | od -An -tu1\r')
  await printed(/ready0/)
  shell.write('\x1b[M \xc8!')
  await printed(/27 +91 +77 +32 +200 +33/)
})

test('holds a flood up until the output is acknowledged, and loses none of it', async () => {
  const { shell, seen, printed } = startShell()
  shell.write('stty -echo; echo ready$?\r')
  await printed(/ready0/)
  seen.acknowledges = false
  shell.write('seq 100000; exit\r')
  await sleep(500)
  expect(seen.hasExited).toBe(false)
  expect(await new Promise((resolve) => shell.takeSnapshot(resolve))).not.toContain('100000')

  seen.acknowledges = true
  shell.acknowledge()
  await printed(/\n90000\r/)
  expect(seen.output).toContain(Array.from({ length: 90_000 }, (_, index) => index + 1).join('\r\n'))
})

test.each([
  ['with its jobs at a hang-up', '', (shell: Shell) => shell.hangUp(), false],
  ['with its jobs at a hang-up that it ignores', "trap '' HUP;", (shell: Shell) => shell.hangUp(), false],
  ["without its jobs at the user's exit", '', (shell: Shell) => shell.write('exit\r'), true],
])('ends %s', async (_case, preparation, end, jobOutlasts) => {
  const { shell, seen, printed } = startShell()
  shell.write(`${preparation} sleep 100 & echo job=$!\r`)
  await printed(/job=\d+\r/)
  const job = /job=(\d+)/.exec(seen.output)![1]!
  expect(isRunning(job)).toBe(true)
  end(shell)
  await expect.poll(() => seen.hasExited && isRunning(job) === jobOutlasts).toBe(true)
  if (jobOutlasts) process.kill(Number(job))
})

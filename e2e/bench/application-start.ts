import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Figure, medianTime } from '@orvelle/shell/bench/figure.ts'
import { PaintWatch } from '@orvelle/shell/bench/paint-watch.ts'
import { timeShellStart } from '@orvelle/shell/bench/start.ts'
import { chromium, type Page } from 'playwright-core'

const rounds = 6
const program = path.resolve(import.meta.dirname, '../../scripts/start.ts')

/** Measures the time from the command to the Main Menu's first paint, against the bare shell with one window. */
export async function benchApplicationStart(): Promise<Figure[]> {
  const folder = await mkdtemp(path.join(tmpdir(), 'bench-application-'))
  const watch = await PaintWatch.open()
  const [times, shellTimes]: [number[], number[]] = [[], []]
  for (let round = 0; round < rounds; round++) {
    const time = await timeApplicationStart(path.join(folder, 'application'))
    const shellTime = await timeShellStart(watch, path.join(folder, 'shell'))
    // The first round creates the data folders and doesn't count.
    if (round > 0) {
      times.push(time)
      shellTimes.push(shellTime)
    }
  }
  watch.close()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  return [medianTime('start: Main Menu painted', times, shellTimes)]
}

async function timeApplicationStart(folder: string): Promise<number> {
  const portFile = path.join(folder, 'data/engine/DevToolsActivePort')
  await rm(portFile, { force: true })
  const begin = Date.now()
  const application = spawn(
    process.execPath,
    [program, `--user-data-dir=${path.join(folder, 'data')}`, '--remote-debugging-port=0'],
    {
      stdio: 'ignore',
      env: {
        ...process.env,
        XDG_CONFIG_HOME: folder,
        XDG_DATA_HOME: path.join(folder, 'share'),
        ORVELLE_CLOUD_PORT: '0',
        ORVELLE_CONFERENCE_PORT: '0',
        ORVELLE_USE_FIREBASE_EMULATORS: 'true',
      },
    },
  )
  const ended = once(application, 'exit')
  const origin = `http://127.0.0.1:${await until(() => portOf(portFile))}`
  // Attaching to a page slows it down, so this only polls for its existence.
  await until(async () => (await (await fetch(`${origin}/json/list`)).text()).includes('/proc-settings/'))
  const browser = await chromium.connectOverCDP(origin)
  const pages = browser.contexts().flatMap((context) => context.pages())
  const painted = await until(() => paintOf(pages.find((page) => page.url().includes('/proc-settings/'))!))
  await browser.close()
  application.kill()
  await ended
  return painted - begin
}

async function until<Value>(read: () => Promise<Value | undefined>): Promise<Value> {
  for (;;) {
    const value = await read()
    if (value) return value
    await sleep(50)
  }
}

const portOf = async (file: string) => (await readFile(file, 'utf8').catch(() => '')).split('\n')[0]

/** Returns the wall-clock time of the page's first paint. */
const paintOf = (page: Page) =>
  page.evaluate(() => {
    const paint = performance.getEntriesByName('first-contentful-paint')[0]
    return paint && performance.timeOrigin + paint.startTime
  })

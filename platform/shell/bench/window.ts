import type { Readable, Writable } from 'node:stream'
import { BrowserWindow } from '../electron.ts'
import { DevTools } from '../engine/dev-tools.ts'
import { pagesOrigin, servePages } from '../messages/pages.ts'
import { BareEngine } from './bare-engine.ts'
import { type Figure, medianTime } from './figure.ts'
import { PaintWatch } from './paint-watch.ts'
import { readyShell } from './ready-shell.ts'

const rounds = 12

/** Times a new window until its page is painted, against a new window of bare Chromium. */
export async function benchWindow(): Promise<Figure[]> {
  await readyShell()
  const watch = await PaintWatch.open()
  servePages((_request, response) => response.writeHead(200, { 'content-type': 'text/html' }).end(watch.page))
  const bare = new BareEngine()
  const { stdio } = bare.start(['--remote-debugging-pipe'], ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'])
  const { browser } = new DevTools(stdio[3] as Writable, stdio[4] as Readable)

  const [times, bareTimes]: [number[], number[]] = [[], []]
  for (let round = 0; round < rounds; round++) {
    let window!: BrowserWindow
    const time = await watch.time((query) => {
      window = new BrowserWindow()
      void window.loadURL(pagesOrigin + query)
    })
    window.destroy()
    const bareTime = await watch.time((query) => {
      void browser.send('Target.createTarget', { url: watch.origin + query, newWindow: true })
    })
    // The first rounds warm up and aren't counted.
    if (round > 1) {
      times.push(time)
      bareTimes.push(bareTime)
    }
  }
  await bare.stop()
  bare.remove()
  watch.close()
  return [medianTime('window: painted', times, bareTimes)]
}

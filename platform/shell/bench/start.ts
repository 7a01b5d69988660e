import { spawn, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { BareEngine } from './bare-engine.ts'
import { type Figure, medianTime } from './figure.ts'
import { PaintWatch } from './paint-watch.ts'

const rounds = 7
const program = path.join(import.meta.dirname, 'start-one-window.ts')

/** Returns the milliseconds until a minimal application has painted its window. */
export async function timeShellStart(watch: PaintWatch, folder: string): Promise<number> {
  let shell!: ChildProcess
  const time = await watch.time((query) => {
    shell = spawn(process.execPath, [program, folder, watch.page, query], { stdio: 'inherit' })
  })
  const ended = once(shell, 'exit')
  shell.kill()
  await ended
  return time
}

/** Times a start until the first window is painted, against bare Chromium with the same page. */
export async function benchStart(): Promise<Figure[]> {
  const watch = await PaintWatch.open()
  const folder = mkdtempSync(path.join(tmpdir(), 'bench-start-'))
  const bare = new BareEngine()
  const [times, bareTimes]: [number[], number[]] = [[], []]
  for (let round = 0; round < rounds; round++) {
    const time = await timeShellStart(watch, folder)
    const bareTime = await watch.time((query) => bare.start([watch.origin + query]))
    await bare.stop()
    // The first round creates the profiles and isn't counted.
    if (round > 0) {
      times.push(time)
      bareTimes.push(bareTime)
    }
  }
  bare.remove()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  watch.close()
  return [medianTime('start: first window painted', times, bareTimes)]
}

import { parentPort, workerData } from 'node:worker_threads'
import { SerialTaskQueue } from '@orvelle/lib-base/serial-task-queue.ts'
import { openPictureDisplay } from '../pictures/picture-display.ts'
import { readPlaces } from '../pictures/place-rows.ts'
import type { VideoFrame } from '../pictures/video-frame.ts'
import { PaintedWindow } from './painted-window.ts'
import type { PaintAnswer, PaintMessage } from './video-painter.ts'
import type { VideoPart } from './video-part.ts'

const port = parentPort!
const display = await openPictureDisplay(workerData as string)
const windows = new Map<number, PaintedWindow>()
let parts: readonly VideoPart[] = []

// Messages are handled one at a time, so that a window isn't destroyed while a frame is drawn into it.
const queue = new SerialTaskQueue()
port.on('message', (message: PaintMessage) => void queue.add(() => handle(message)))

async function handle(message: PaintMessage): Promise<void> {
  if (message.name === 'show') return show(message.parts)
  if (message.name === 'paint') return port.postMessage(await paint(message.frame))
  await show([])
  display.x.client.terminate()
  port.close()
}

async function show(wanted: readonly VideoPart[]): Promise<void> {
  parts = wanted
  for (const [host, window] of windows) {
    if (wanted.some((part) => part.host === host)) continue
    windows.delete(host)
    await window.end()
  }
  for (const part of wanted) {
    const window = windows.get(part.host)
    if (window) window.setInsets(part.insets)
    else await unlessGone(part, async () => windows.set(part.host, await PaintedWindow.open(display, part)))
  }
}

async function paint(frame: VideoFrame): Promise<PaintAnswer> {
  const places = readPlaces(frame)
  const painted: PaintAnswer = []
  for (const part of parts) {
    const place = places.find(({ id }) => id === part.remoteId)
    const window = windows.get(part.host)
    if (!place || !window || part.isPaused) continue
    if (await unlessGone(part, () => window.paint(frame, place))) painted.push(part.host)
  }
  return painted
}

/** A window that has closed must not stop the video in the others. */
async function unlessGone<Result>({ host }: VideoPart, act: () => Promise<Result>): Promise<Result | undefined> {
  try {
    return await act()
  } catch (error) {
    console.warn(`No video is drawn into window ${host}`, error)
    return undefined
  }
}

import { EventEmitter } from 'node:events'
import type { BrowserWindow } from '@orvelle/shell/electron.ts'
import type { Track } from '@orvelle/lib-conference/library/conference-library.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { PairWindowVideos } from './pair-window-videos.ts'

interface Drawing {
  track: string
  color: number
  remoteWindowId: number
  insets: object
  frames: number
}
/** What is drawn, by the native handle of the window. */
const drawn = vi.hoisted(() => new Map<string, Drawing>())

vi.mock('@orvelle/webrtc/window-video-renderer.ts', () => ({
  WindowVideoRenderer: class {
    readonly #drawing: Partial<Drawing>
    #handle = ''
    constructor(track: string, color: number) {
      this.#drawing = { track, color, frames: 0 }
    }
    renderToWindow(remoteWindowId: number, handle: Buffer, insets: object) {
      if (drawn.has(String(handle))) throw new Error('Two renderers draw into one window')
      this.#handle = String(handle)
      drawn.set(this.#handle, Object.assign(this.#drawing, { remoteWindowId, insets }) as Drawing)
    }
    stopRenderingToWindow = () => void drawn.delete(this.#handle)
    getFrameCount = () => this.#drawing.frames
  },
}))

const openWindow = (id: number, zoom = 1) =>
  Object.assign(new EventEmitter(), {
    id,
    isDestroyed: () => false,
    getNativeWindowHandle: () => Buffer.from(`window ${id}`),
    webContents: { isDestroyed: () => false, isCrashed: vi.fn(() => false), getZoomFactor: () => zoom, send: () => {} },
  }) as unknown as BrowserWindow & EventEmitter
const trackNamed = (name: string) => ({ getTrack: () => name }) as unknown as Track

let tracks: Record<string, Track>
let told: string[]
let videos: PairWindowVideos
beforeEach(() => {
  vi.useFakeTimers()
  drawn.clear()
  tracks = {}
  told = []
  videos = new PairWindowVideos(rootLogger, {
    videoOf: (id) => tracks[id],
    onStreamDelayed: (id) => told.push(`${id} delayed`),
    onStreamFailed: (id) => told.push(`${id} failed`),
  })
})

test('windows get their video at once, or when it comes, and then each new one', () => {
  tracks.ann = trackNamed('desktop of ann')
  videos.attach(openWindow(1, 1.5), 'ann', 11, -1)
  videos.attach(openWindow(2), 'bob', 22, 1)
  expect([...drawn]).toEqual([
    [
      'window 1',
      {
        track: 'desktop of ann',
        color: 0xffffff,
        remoteWindowId: 11,
        insets: { top: 60, left: 7.5, bottom: 7.5, right: 7.5 },
        frames: 0,
      },
    ],
  ])
  for (const name of ['first', 'second']) {
    videos.showTrack('bob', trackNamed(name))
    expect(drawn.get('window 2')).toMatchObject({ track: name, color: 0x008578, remoteWindowId: 22 })
  }
  videos.clear()
  expect(drawn.size).toBe(0)
  expect(vi.getTimerCount()).toBe(0)
})

test('a window that has crashed does not keep the others waiting, and can be attached again', () => {
  const crashed = openWindow(1)
  vi.mocked(crashed.webContents.isCrashed).mockReturnValueOnce(true)
  videos.attach(crashed, 'ann', 11, 0)
  videos.attach(openWindow(2), 'ann', 22, 0)
  tracks.ann = trackNamed('desktop of ann')
  videos.showTrack('ann', tracks.ann)
  expect([...drawn.keys()]).toEqual(['window 2'])
  videos.attach(crashed, 'ann', 11, 0)
  expect([...drawn.keys()]).toEqual(['window 2', 'window 1'])
})

test.each([
  ['a window without pictures asks for them and then tells the sharer', () => {}, ['delayed', 'delayed', 'failed']],
  ['a window that draws is left alone', () => (drawn.get('window 1')!.frames = 2), []],
  ['a closed window asks for nothing', (window: EventEmitter) => window.emit('closed'), []],
])('%s', (_name, act, expected) => {
  tracks.ann = trackNamed('desktop of ann')
  const window = openWindow(1)
  videos.attach(window, 'ann', 11, 0)
  act(window)
  vi.advanceTimersByTime(60_000)
  expect(told).toEqual(expected.map((what) => `ann ${what}`))
})

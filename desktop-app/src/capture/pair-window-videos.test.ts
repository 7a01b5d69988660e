import { EventEmitter } from 'node:events'
import type { Track } from '@orvelle/lib-conference/library/conference-library.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import type { BrowserWindow } from '@orvelle/shell/electron.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { PairWindowVideos } from './pair-window-videos.ts'

interface Drawing {
  track: string
  color: number
  remoteWindowId: number
  insets: object
  window: string
  frames: number
  onFirstFrame(): void
}
/** The renderers at work, the oldest first. */
const drawings = vi.hoisted(() => new Set<Drawing>())
const drawn = (field: keyof Drawing) => [...drawings].map((drawing) => drawing[field])

function drawFrame(): void {
  const newest = [...drawings].at(-1)!
  if (++newest.frames === 1) newest.onFirstFrame()
}

vi.mock('@orvelle/webrtc/window-video-renderer.ts', () => ({
  WindowVideoRenderer: class {
    readonly #drawing: Partial<Drawing>
    constructor(track: string, _sharer: string, color: number, onFirstFrame: () => void) {
      this.#drawing = { track, color, frames: 0, onFirstFrame }
    }
    renderToWindow(remoteWindowId: number, handle: Buffer, insets: object) {
      drawings.add(Object.assign(this.#drawing, { window: String(handle), remoteWindowId, insets }) as Drawing)
    }
    stopRenderingToWindow = () => void drawings.delete(this.#drawing as Drawing)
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
  drawings.clear()
  tracks = {}
  told = []
  videos = new PairWindowVideos(rootLogger, {
    videoOf: (id) => tracks[id],
    onStreamDelayed: (id) => told.push(`${id} delayed`),
    onStreamFailed: (id) => told.push(`${id} failed`),
  })
})

test('windows get their video at once or when it arrives, and then each replacement', () => {
  tracks.ann = trackNamed('desktop of ann')
  videos.attach(openWindow(1, 1.5), 'ann', 11, -1)
  videos.attach(openWindow(2), 'bob', 22, 1)
  expect([...drawings]).toMatchObject([
    {
      window: 'window 1',
      track: 'desktop of ann',
      color: 0xffffff,
      remoteWindowId: 11,
      insets: { top: 60, left: 7.5, bottom: 7.5, right: 7.5 },
      frames: 0,
    },
  ])
  for (const name of ['first', 'second']) {
    videos.showTrack('bob', trackNamed(name))
    expect([...drawings].slice(1)).toMatchObject([
      { window: 'window 2', track: name, color: 0x008578, remoteWindowId: 22 },
    ])
  }
  videos.clear()
  expect(drawings.size).toBe(0)
  expect(vi.getTimerCount()).toBe(0)
})

test('the last picture stays until a new video has drawn one', () => {
  videos.attach(openWindow(1), 'ann', 11, 0)
  videos.showTrack('ann', trackNamed('bridge'))
  drawFrame()
  videos.showTrack('ann', trackNamed('silent'))
  videos.showTrack('ann', trackNamed('direct'))
  expect(drawn('track')).toEqual(['bridge', 'direct'])
  drawFrame()
  expect(drawn('track')).toEqual(['direct'])
  videos.showTrack('ann', trackNamed('bridge'))
  videos.clear()
  expect(drawn('track')).toEqual([])
})

test('a crashed window does not block the others, and can be attached again', () => {
  const crashed = openWindow(1)
  vi.mocked(crashed.webContents.isCrashed).mockReturnValueOnce(true)
  videos.attach(crashed, 'ann', 11, 0)
  videos.attach(openWindow(2), 'ann', 22, 0)
  tracks.ann = trackNamed('desktop of ann')
  videos.showTrack('ann', tracks.ann)
  expect(drawn('window')).toEqual(['window 2'])
  videos.attach(crashed, 'ann', 11, 0)
  expect(drawn('window')).toEqual(['window 2', 'window 1'])
})

test('the waiting screen also ends when the first frames come after the failure was told', () => {
  tracks.ann = trackNamed('desktop of ann')
  const window = openWindow(1)
  const send = vi.spyOn(window.webContents, 'send')
  videos.attach(window, 'ann', 11, 0)
  vi.advanceTimersByTime(20_000)
  expect(told).toContain('ann failed')
  expect(send).not.toHaveBeenCalled()
  ;[...drawings][0]!.frames = 2
  vi.advanceTimersByTime(20_000)
  expect(send.mock.calls).toEqual([['remote-window-video-started']])
})

test.each([
  ['a window without pictures asks for them and then tells the sharer', () => {}, ['delayed', 'delayed', 'failed']],
  ['a window that draws is left alone', () => ([...drawings][0]!.frames = 2), []],
  ['a closed window asks for nothing', (window: EventEmitter) => window.emit('closed'), []],
  ['a window that its sharer has minimized asks for nothing', () => videos.expectFrames(1, false), []],
])('%s', (_name, act, expected) => {
  tracks.ann = trackNamed('desktop of ann')
  const window = openWindow(1)
  videos.attach(window, 'ann', 11, 0)
  act(window)
  vi.advanceTimersByTime(60_000)
  expect(told).toEqual(expected.map((what) => `ann ${what}`))
})

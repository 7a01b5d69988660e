import { beforeEach, expect, test, vi } from 'vitest'
import type { Conference } from '../conference/conference.ts'
import { FakeConference, FakeLibrary, type FakeTrack } from '../testing/fake-library.ts'
import { DesktopSharing } from './desktop-sharing.ts'

const logger = { info: vi.fn(), warn: vi.fn(), error: vi.fn() }
const display = { displayId: 7, bounds: { x: 0, y: 0, width: 9, height: 9 } } as never
const request = (...sharedWindows: number[]) => ({ sharedWindows, implicitlyCapturedWindows: [], pairshellWindows: [] })
const terminal = { ...request(), pairshellWindows: [3] }

let sharing: DesktopSharing
let room: FakeConference
let track: FakeTrack

beforeEach(async () => {
  const library = new FakeLibrary()
  room = new FakeConference()
  sharing = new DesktopSharing({
    library: library.asLibrary,
    jitsiConference: room.asLibrary,
    logger,
    isJoined: true,
  } as unknown as Conference)
  await sharing.useDesktop()
  track = library.tracks.find((track) => track.isVideoTrack())!
  track.muted = true
})

const steps = {
  windows: () => sharing.shareWindows(request(1, 2)),
  'no windows': () => sharing.shareWindows(request()),
  terminal: () => sharing.shareWindows(terminal),
  display: () => sharing.shareDisplay(display, -1, true),
  'no display': () => sharing.unshareDisplay(),
}

test.each<[(keyof typeof steps)[], mode: string, isSent: boolean, constraints: number]>([
  [['no windows'], 'not-sharing', false, 0],
  [['windows'], 'sharing-windows', true, 1],
  [['windows', 'windows', 'no windows'], 'not-sharing', false, 3],
  [['terminal'], 'not-sharing', false, 1],
  [['display', 'windows'], 'sharing-display', true, 2],
  [['windows', 'display', 'no windows', 'no display'], 'not-sharing', false, 4],
])('after %j it is %s', async (sequence, mode, isSent, constraints) => {
  vi.spyOn(console, 'warn').mockReturnValue()
  // Callers don't await one step before starting the next.
  await Promise.all(sequence.map((step) => steps[step]()))
  expect({ mode: sharing.sharingMode, isSent: !track.muted, constraints: track.constraints.length }).toEqual({
    mode,
    isSent,
    constraints,
  })
})

test('each window is captured once, and implicitly captured ones are not sent', async () => {
  await sharing.shareWindows({ sharedWindows: [5, 6, 5, 8], implicitlyCapturedWindows: [6], pairshellWindows: [] })
  expect(track.constraints).toEqual([
    { orvelleIsCapturer: true, orvelleWindowsToShare: [5, 6, 8], orvelleWindowsToTransmit: [5, 8] },
  ])
})

test.each(['no windows', 'no display'] as const)('nothing is sent when the capturer fails at "%s"', async (end) => {
  await steps.windows()
  track.capturerError = new Error('no answer')
  await expect(steps[end]()).rejects.toThrow('no answer')
  expect([sharing.sharingMode, track.muted]).toEqual(['not-sharing', true])
})

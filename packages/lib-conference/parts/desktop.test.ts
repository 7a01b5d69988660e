import { beforeEach, expect, test, vi } from 'vitest'
import { FakeLibrary, type FakeTrack } from '../testing/fake-library.ts'
import { joinedRoom } from '../testing/joined-room.ts'
import { Desktop } from './desktop.ts'

const display = { displayId: 7, bounds: { x: 0, y: 0, width: 9, height: 9 } } as never
const request = (...sharedWindows: number[]) => ({ sharedWindows, implicitlyCapturedWindows: [], pairshellWindows: [] })
const terminal = { ...request(), pairshellWindows: [3] }

let desktop: Desktop
let joined: ReturnType<typeof joinedRoom>
let track: FakeTrack

beforeEach(async () => {
  const library = new FakeLibrary()
  joined = joinedRoom()
  desktop = new Desktop(joined.room, library.asLibrary)
  await joined.started()
  track = library.tracks.find((track) => track.isVideoTrack())!
  track.muted = true
})

const steps = {
  windows: () => desktop.shareWindows(request(1, 2)),
  'no windows': () => desktop.shareWindows(request()),
  terminal: () => desktop.shareWindows(terminal),
  display: () => desktop.shareDisplay(display, -1, true),
  'no display': () => desktop.unshareDisplay(),
}

test.each<[(keyof typeof steps)[], isInConference: boolean, isSent: boolean, constraints: number]>([
  [['no windows'], false, false, 0],
  [['windows'], true, true, 1],
  [['windows', 'windows', 'no windows'], true, false, 3],
  [['terminal'], true, false, 1],
  [['display', 'windows'], true, true, 2],
  [['windows', 'display', 'no windows', 'no display'], true, false, 4],
])(
  'after %j the video is in the conference: %s, and sent: %s',
  async (sequence, isInConference, isSent, constraints) => {
    vi.spyOn(console, 'warn').mockReturnValue()
    // Callers don't await one step before starting the next.
    await Promise.all(sequence.map((step) => steps[step]()))
    expect([joined.conference.tracks.includes(track), !track.muted, track.constraints.length]).toEqual([
      isInConference,
      isSent,
      constraints,
    ])
  },
)

test('each window is captured once, and implicitly captured ones are not sent', async () => {
  await desktop.shareWindows({ sharedWindows: [5, 6, 5, 8], implicitlyCapturedWindows: [6], pairshellWindows: [] })
  expect(track.constraints).toEqual([
    { orvelleIsCapturer: true, orvelleWindowsToShare: [5, 6, 8], orvelleWindowsToTransmit: [5, 8] },
  ])
})

test.each(['no windows', 'no display'] as const)('nothing is sent when the capturer fails at "%s"', async (end) => {
  vi.spyOn(console, 'error').mockReturnValue()
  await steps.windows()
  track.capturerError = new Error('no answer')
  await steps[end]()
  expect(track.muted).toBe(true)
})

test('a share creates the track that failed at the start, and rejects while there is none', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const library = new FakeLibrary()
  const { room, conference, started } = joinedRoom()
  library.opening = Promise.reject(new Error('no answer'))
  desktop = new Desktop(room, library.asLibrary)
  await started()
  await steps['no windows']()
  await expect(steps.display()).rejects.toThrow('no answer')
  library.opening = Promise.resolve()
  await steps.windows()
  expect(conference.getLocalVideoTrack()).toMatchObject({ isLive: true, muted: false })
})

test('the capture ends with the conference', async () => {
  await steps.windows()
  joined.scope.end()
  expect(track.isLive).toBe(false)
})

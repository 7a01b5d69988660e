import type { CaptureRequest } from '@orvelle/native/capture/capture-request.ts'
import { expect, test } from 'vitest'
import { steerCapture, type CaptureConstraints } from './capture-constraints.ts'

const nothing: CaptureRequest = { windows: [], attachedWindows: [], display: undefined }
const windows = { ...nothing, windows: [1], attachedWindows: [2, 3] }
const display = { ...nothing, display: { id: 9, borderColor: 0xff0000 } }
const orvelleIsCapturer = true as const

test.each<[string, CaptureRequest, CaptureConstraints, CaptureRequest | undefined]>([
  [
    'windows that are not sent on their own belong to those that are',
    nothing,
    { orvelleIsCapturer, orvelleWindowsToShare: [1, 2, 3], orvelleWindowsToTransmit: [1] },
    windows,
  ],
  [
    'a display takes the place of windows',
    windows,
    { orvelleIsCapturer, orvelleDisplaySharing: 9, localUserColor: 0xff0000, showDisplaySharingBorder: true },
    display,
  ],
  [
    'an empty list of windows leaves a shared display alone',
    display,
    { orvelleIsCapturer, orvelleWindowsToShare: [], orvelleWindowsToTransmit: [] },
    display,
  ],
  [
    'the end of display sharing also ends that of windows',
    windows,
    { orvelleIsCapturer, orvelleDisplaySharing: 0, localUserColor: 0, showDisplaySharingBorder: false },
    nothing,
  ],
  ['the end ends everything', windows, { orvelleIsCapturer, orvelleForceEnd: true }, undefined],
])('%s', (_name, before, constraints, after) => {
  expect(steerCapture(before, constraints)).toEqual(after)
})

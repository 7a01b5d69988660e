import type { CaptureRequest } from '@orvelle/native/capture/capture-request.ts'

/** What the track of a shared desktop takes as constraints: each kind steers one side of the capture. */
export type CaptureConstraints = { orvelleIsCapturer: true } & (
  | { orvelleWindowsToShare: number[]; orvelleWindowsToTransmit: number[] }
  | { orvelleDisplaySharing: number; localUserColor: number; showDisplaySharingBorder: boolean }
  | (CaptureArea & { width: number; height: number; displayId: number })
  | { orvelleForceEnd: true }
)

export interface CaptureArea {
  orvelleX: number
  orvelleY: number
  orvelleWidth: number
  orvelleHeight: number
}

/** What is to be captured from now on; nothing more after the end. */
export function steerCapture(request: CaptureRequest, constraints: CaptureConstraints): CaptureRequest | undefined {
  if ('orvelleForceEnd' in constraints) return undefined
  if ('orvelleWindowsToShare' in constraints) {
    const { orvelleWindowsToShare: captured, orvelleWindowsToTransmit: windows } = constraints
    return { ...request, windows, attachedWindows: captured.filter((id) => !windows.includes(id)) }
  }
  if ('orvelleDisplaySharing' in constraints) {
    const { orvelleDisplaySharing: id, localUserColor: color, showDisplaySharingBorder: hasBorder } = constraints
    const display = id === 0 ? undefined : { id, borderColor: hasBorder ? color : undefined }
    // Beginning or ending to share a display also ends the sharing of windows.
    return { ...request, windows: [], attachedWindows: [], display }
  }
  return { ...request, displaySize: { width: constraints.orvelleWidth, height: constraints.orvelleHeight } }
}

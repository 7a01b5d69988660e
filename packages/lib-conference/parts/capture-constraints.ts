import type { OrvelleDisplay, SharedDisplay } from '@orvelle/lib-ipc/contracts/types/displays.ts'

/** The constraints that control the capturer behind the desktop track. */
export type CaptureConstraints = { orvelleIsCapturer: true } & Record<string, unknown>

/** Captures these windows. Implicitly captured ones aren't sent as windows of their own. */
export function windowConstraints(windows: number[], implicitlyCaptured: number[]): CaptureConstraints {
  const orvelleWindowsToShare = [...new Set(windows)]
  return {
    orvelleIsCapturer: true,
    orvelleWindowsToShare,
    orvelleWindowsToTransmit: orvelleWindowsToShare.filter((window) => !implicitlyCaptured.includes(window)),
  }
}

/** Captures a whole display, or none for the id 0. */
export const displayConstraints = (
  { displayId, castNode }: Pick<SharedDisplay, 'displayId' | 'castNode'>,
  localUserColor = 0,
  showDisplaySharingBorder = false,
): CaptureConstraints => ({
  orvelleIsCapturer: true,
  orvelleDisplaySharing: displayId,
  castNode,
  localUserColor,
  showDisplaySharingBorder,
})

/** Moves the capture area to that display. */
export const areaConstraints = ({ displayId, bounds }: OrvelleDisplay): CaptureConstraints => ({
  orvelleIsCapturer: true,
  orvelleX: bounds.x,
  orvelleY: bounds.y,
  orvelleWidth: bounds.width,
  orvelleHeight: bounds.height,
  width: bounds.width,
  height: bounds.height,
  displayId,
})

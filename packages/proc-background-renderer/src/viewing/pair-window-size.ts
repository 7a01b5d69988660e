import type { OrvelleDisplay } from '@orvelle/lib-ipc/contracts/types/displays.ts'
import type { Bounds, Size } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import { frameSize, pictureArea } from '@orvelle/lib-surfaces/pair-window-frame.ts'
import { WindowPlacement } from '@orvelle/lib-surfaces/window-placement.ts'
import { isEqual } from 'es-toolkit'

type Display = Pick<OrvelleDisplay, 'workArea' | 'scaleFactor'>

const minWidth = 500
const minPictureHeight = 50
const initialShareOfWorkArea = 0.9
const initialOffset = 10

export function pairWindowPlacement(display: Display, remoteSize: Size): WindowPlacement {
  const { scaleFactor, workArea } = display
  const frame = frameSize(scaleFactor)
  return new WindowPlacement(display, {
    aspectRatio: remoteSize.width / remoteSize.height,
    frame,
    minSize: { width: minWidth * scaleFactor, height: (frame.height + minPictureHeight) * scaleFactor },
    maxInitialSize: {
      width: workArea.width * initialShareOfWorkArea,
      height: workArea.height * initialShareOfWorkArea,
    },
    position: () => ({ x: initialOffset * scaleFactor, y: initialOffset * scaleFactor }),
  })
}

/** How large the viewer has made the picture: 1 shows `shownSize` at its own size. */
export function userScaleOf(bounds: Bounds, zoomFactor: number, shownSize: Size): number {
  return pictureArea(bounds, zoomFactor, shownSize).width / zoomFactor / shownSize.width
}

/** The picture of a window of that size, in the sharer's pixels. */
export function shownSizeOf({ width, height }: Size, scaleFactor: number, userScale: number): Size {
  const frame = frameSize(scaleFactor)
  return {
    width: Math.round((width - frame.width) / scaleFactor / userScale),
    height: Math.round((height - frame.height) / scaleFactor / userScale),
  }
}

export function maximizedBounds(display: Display, remoteSize: Size, { x, y }: Bounds): Bounds {
  return pairWindowPlacement(display, remoteSize).constrainBounds({ ...display.workArea, x, y })
}

/** A window that shows `shownSize` follows the sharer's new size at the user's scale, as far as its limits allow. */
export function followRemoteSize(
  display: Display,
  remoteSize: Size,
  { bounds, shownSize, userScale }: { bounds: Bounds; shownSize: Size; userScale: number },
): { bounds: Bounds; shownSize: Size } {
  const placement = pairWindowPlacement(display, remoteSize)
  const wanted = { width: remoteSize.width * userScale, height: remoteSize.height * userScale }
  const possible = shownSizeOf(placement.extrapolateSize(wanted), display.scaleFactor, userScale)
  if (isEqual(possible, shownSize)) return { bounds, shownSize }
  const size = placement.adjustSize(bounds, possible.width / shownSize.width)
  return { bounds: { ...bounds, ...size }, shownSize: possible }
}

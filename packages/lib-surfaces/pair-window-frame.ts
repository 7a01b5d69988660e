import { fitInside } from '@orvelle/lib-base/fit-inside.ts'
import type { Bounds, Size } from '@orvelle/lib-ipc/contracts/types/geometry.ts'

// In pixels at scale 1
const SHARING_BORDER_WIDTH = 5
const CONTROLS_HEIGHT = 35

/** The margins round a pair window's picture: its border and, above, its controls. */
export function frameInsets(scale: number): Record<'top' | 'left' | 'bottom' | 'right', number> {
  const border = SHARING_BORDER_WIDTH * scale
  return { top: CONTROLS_HEIGHT * scale + border, left: border, bottom: border, right: border }
}

/** How much wider and higher a pair window is than its picture. */
export function frameSize(scale: number): Size {
  const { top, left, bottom, right } = frameInsets(scale)
  return { width: left + right, height: top + bottom }
}

/** What the margins leave of a pair window with these bounds. */
export function innerArea({ x, y, width, height }: Bounds, scale: number): Bounds {
  const { top, left } = frameInsets(scale)
  const frame = frameSize(scale)
  return { x: x + left, y: y + top, width: width - frame.width, height: height - frame.height }
}

/** Where the picture lies. A tiling or full-screen desktop gives the window another shape than the picture's. */
export function pictureArea(bounds: Bounds, scale: number, { width, height }: Size): Bounds {
  return fitInside(innerArea(bounds, scale), width / height)
}

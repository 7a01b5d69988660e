import type { Size } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import {
  baseCompactSize,
  baseGallerySize,
  baseHorizontalSize,
  baseVerticalSize,
  HORIZONTAL_MAX_HEIGHT,
  SESSION_WINDOW_MIN_HEIGHT,
  SESSION_WINDOW_MIN_WIDTH,
} from '@orvelle/lib-ipc/helpers/app-constants.ts'

const viewOrder = ['compact', 'vertical', 'gallery', 'horizontal'] as const
export type SessionWindowView = (typeof viewOrder)[number]

/** In page units, like every size in this file. */
export const viewSizes: Record<SessionWindowView, Size> = {
  compact: baseCompactSize,
  vertical: baseVerticalSize,
  gallery: baseGallerySize,
  horizontal: baseHorizontalSize,
}

export const smallestSize: Size = { width: SESSION_WINDOW_MIN_WIDTH, height: SESSION_WINDOW_MIN_HEIGHT }

/** The window may be narrow or low, but not both: one of its sides is always at least as long as given here. */
export const roomySize: Size = { width: 492, height: 292 }

export function viewOf({ width, height }: Size): SessionWindowView {
  if (width < viewSizes.vertical.width) return 'compact'
  if (height < HORIZONTAL_MAX_HEIGHT) return 'horizontal'
  return width < viewSizes.gallery.width ? 'vertical' : 'gallery'
}

export function neighbouringView(size: Size, step: 1 | -1): SessionWindowView {
  return viewOrder.at((viewOrder.indexOf(viewOf(size)) + step) % viewOrder.length)!
}

/** How far the user may shrink a window that has this size now. */
export function minimumSizeAt({ width, height }: Size): Size {
  return {
    width: (height >= roomySize.height ? smallestSize : roomySize).width,
    height: (width >= roomySize.width ? smallestSize : roomySize).height,
  }
}

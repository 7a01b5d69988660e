import type { Rectangle } from 'electron'
import type { ListedWindow } from './describe-window.ts'

export const borderTitle = 'Orvelle Border Window'
const overlayTitle = 'orvelle-overlay'
export const handleTitle = 'Orvelle Tab'
const shareBoxTitle = 'Screen region to share'

/** What the share box draws round the region that it shares; the title bar lies below the upper edge. */
export const shareBoxFrame = { edge: 4, titleHeight: 26 }

/** Borders, cursors, strokes and handles are for the local user; the viewers draw their own. Any instance's count. */
export function isDecoration({ title }: ListedWindow): boolean {
  return [overlayTitle, borderTitle, handleTitle].includes(title)
}

interface ShareBox {
  /** The part of the screen that it stands for. */
  region: Rectangle
  /** The region with the title bar, which the coloured edge surrounds. */
  inside: Rectangle
  isPaused: boolean
}

/** Undefined for any other window. */
export function shareBoxOf({ pid, title, bounds }: ListedWindow): ShareBox | undefined {
  if (pid !== process.pid || !title.startsWith(shareBoxTitle)) return undefined
  const { edge, titleHeight } = shareBoxFrame
  const inside = {
    x: bounds.x + edge,
    y: bounds.y + edge,
    width: bounds.width - 2 * edge,
    height: bounds.height - 2 * edge,
  }
  const region = { ...inside, y: inside.y + titleHeight, height: inside.height - titleHeight }
  return { region, inside, isPaused: title.endsWith(':pause') }
}

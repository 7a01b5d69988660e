import type { XDisplay } from '@orvelle/shell/x11/x-display.ts'
import type { Rectangle } from 'electron'

type Margins = Record<'left' | 'right' | 'top' | 'bottom', number>

/** Programs that draw their own title bar also draw their shadow, in a transparent margin inside their X window. */
export async function readShadow(x: XDisplay, window: number): Promise<Margins> {
  const [left = 0, right = 0, top = 0, bottom = 0] = await x.numbers(window, '_GTK_FRAME_EXTENTS')
  return { left, right, top, bottom }
}

/** The part that the user sees as the window. Listing, capture and input must agree on it. */
export function withoutShadow({ x, y, width, height }: Rectangle, { left, right, top, bottom }: Margins): Rectangle {
  return {
    x: x + left,
    y: y + top,
    width: Math.max(1, width - left - right),
    height: Math.max(1, height - top - bottom),
  }
}

import { baseFocusModeSize } from '@orvelle/lib-ipc/helpers/app-constants.ts'
import type { Rectangle } from 'electron'

/** In focus mode the session window shrinks to a strip; it should not reopen as one. */
export function isWorthRemembering(window: Rectangle, zoom: number): boolean {
  const { width, height } = baseFocusModeSize
  return window.height > Math.round(height * zoom) || window.width > Math.round(width * zoom)
}

/** Returns the window's bounds as fractions of its display, so that it can reopen on a display of another size. */
export function asFractionsOf(display: Rectangle, window: Rectangle): Rectangle {
  return {
    x: Math.abs(window.x - display.x) / display.width,
    y: Math.abs(window.y - display.y) / display.height,
    width: window.width / display.width,
    height: window.height / display.height,
  }
}

import type { Rectangle } from 'electron'

const focusMode = { width: 304, height: 101 }

/** In focus mode the session window shrinks to a strip; it should not reopen as one. */
export function isWorthRemembering(window: Rectangle, zoom: number): boolean {
  return window.height > focusMode.height * zoom || window.width > focusMode.width * zoom
}

/** The window's place as fractions of its display, so that it can reopen on a display of another size. */
export function asFractionsOf(display: Rectangle, window: Rectangle): Rectangle {
  return {
    x: Math.abs(window.x - display.x) / display.width,
    y: Math.abs(window.y - display.y) / display.height,
    width: window.width / display.width,
    height: window.height / display.height,
  }
}

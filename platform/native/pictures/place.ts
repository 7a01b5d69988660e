import type { Rectangle, Size } from 'electron'

/** The area of the shared picture that holds the window or display with this id. */
export interface Place extends Rectangle {
  id: number
}

/** Places come from another member and must be checked. */
export function isInside({ x, y, width, height }: Place, picture: Size): boolean {
  return width > 0 && height > 0 && x + width <= picture.width && y + height <= picture.height
}

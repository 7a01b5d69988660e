/** The margins, in points, that a video leaves free in its window. */
export interface Insets {
  top: number
  left: number
  bottom: number
  right: number
}

/** Room for a pair window's border and for its strip of controls. */
export function rendererInsets(zoom: number): Insets {
  const border = 5 * zoom
  return { top: 35 * zoom + border, left: border, bottom: border, right: border }
}

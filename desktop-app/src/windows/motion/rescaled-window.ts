import type { Rectangle } from 'electron'

export interface ScaledWindow {
  bounds: Rectangle
  /** Width and height, as the window reports them: 0 means no limit. */
  minimum: number[]
  maximum: number[]
}

/** Converts a window's bounds and size limits from one display scale to another, both in percent. */
export function rescaledWindow(
  { bounds, minimum, maximum }: ScaledWindow,
  scale: { from: number; to: number },
  align: 'top-left' | 'center',
) {
  // Divide last to avoid floating-point error: 100 × 1.1 would be rounded up to 111.
  const scaled = (side: number) => (side * scale.to) / scale.from
  const limit = ([width = 0, height = 0]: number[]): [number, number] => [
    Math.ceil(scaled(width)),
    Math.ceil(scaled(height)),
  ]
  const width = Math.round(scaled(bounds.width))
  const height = Math.round(scaled(bounds.height))
  const isCentred = align === 'center'

  return {
    bounds: {
      x: isCentred ? Math.round(bounds.x - (width - bounds.width) / 2) : bounds.x,
      y: isCentred ? Math.round(bounds.y - (height - bounds.height) / 2) : bounds.y,
      width,
      height,
    },
    minimum: limit(minimum),
    maximum: limit(maximum),
  }
}

import type { Bounds, Size } from '@orvelle/lib-ipc/contracts/types/geometry.ts'

/** Returns the bounds of a window of that size, centred in the area. */
export function centred({ width, height }: Size, area: Bounds): Bounds {
  return {
    x: Math.round(area.x + (area.width - width) / 2),
    y: Math.round(area.y + (area.height - height) / 2),
    width,
    height,
  }
}

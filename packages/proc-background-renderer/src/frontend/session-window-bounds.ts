import type { OrvelleDisplay } from '@orvelle/lib-ipc/contracts/types/displays.ts'
import type { Bounds, Size } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import { SESSION_WINDOW_MIN_HEIGHT, SESSION_WINDOW_MIN_WIDTH } from '@orvelle/lib-ipc/helpers/app-constants.ts'
import { LocalStorageKey } from '@orvelle/lib-ipc/preferences/local-storage-key.ts'
import { clamp } from 'es-toolkit'
import * as v from 'valibot'

/** At zoom 1. */
const size = { width: 820, height: 555 }
const margin = 48

const storedFractions = v.pipe(
  v.string(),
  v.parseJson(),
  v.object(v.entriesFromList(['x', 'y', 'width', 'height'], v.pipe(v.number(), v.finite()))),
)

export const minimumSize = (zoom: number): Size => ({
  width: Math.floor(SESSION_WINDOW_MIN_WIDTH * zoom),
  height: Math.floor(SESSION_WINDOW_MIN_HEIGHT * zoom),
})

/** In the upper right of the work area. */
export function defaultBounds(workArea: Bounds, zoom: number): Bounds {
  const width = Math.round(size.width * zoom)
  return {
    x: Math.round(workArea.x + workArea.width - width - margin * zoom),
    y: Math.round(workArea.y + margin * zoom),
    width,
    height: Math.round(size.height * zoom),
  }
}

/** Where the user last put the window. The stored fractions refer to the full display, the size limit to its work area. */
export function maybeGetPersistedSharingBounds({ bounds, workArea, scaleFactor }: OrvelleDisplay): Bounds | undefined {
  const stored = v.safeParse(storedFractions, localStorage.getItem(LocalStorageKey.SHARING_WINDOW_BOUNDS))
  if (!stored.success) return undefined
  const along = (axis: 'x' | 'y', side: 'width' | 'height') => {
    const wanted = Math.floor(bounds[side] * stored.output[side])
    const length = Math.max(Math.min(wanted, workArea[side]), minimumSize(scaleFactor)[side])
    return [
      bounds[axis] + clamp(Math.floor(bounds[side] * stored.output[axis]), 0, bounds[side] - length),
      length,
    ] as const
  }
  const [x, width] = along('x', 'width')
  const [y, height] = along('y', 'height')
  return { x, y, width, height }
}

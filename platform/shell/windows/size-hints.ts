import { hasRatio } from '@orvelle/lib-base/fit-inside.ts'
import type { Rectangle } from 'electron'
import type { WindowSettings } from './window-settings.ts'

const userPlacedIt = 1 | 2
const hasMinimum = 16
const hasMaximum = 32
const hasAspect = 128
const hasGravity = 512
const staticGravity = 10
const precision = 10_000
const unlimited = 0x7fff

type Limits = Pick<WindowSettings, 'bounds' | 'isResizable' | 'minimum' | 'maximum' | 'aspectRatio' | 'aspectExempt'>

/** Encodes WM_NORMAL_HINTS, which tells the window manager what sizes a window may have. */
export function sizeHints(limits: Limits): number[] {
  const { bounds, isResizable, minimum, maximum, aspectRatio } = limits
  const { x, y, width, height } = bounds
  const least = isResizable ? minimum : bounds
  const most = isResizable ? maximum : bounds
  // Some window managers ignore an exempt part, so all of them get the ratio of the whole window at its present size.
  const fitted = fitToAspectRatio(limits)
  // A narrow range, because an exact ratio is rounded and makes the window manager take a pixel off.
  const aspect = (margin: number) =>
    aspectRatio > 0 ? [Math.round((fitted.width / fitted.height) * precision) + margin, precision] : [0, 0]
  const flags =
    userPlacedIt |
    hasGravity |
    (least.width || least.height ? hasMinimum : 0) |
    (most.width || most.height ? hasMaximum : 0) |
    (aspectRatio > 0 ? hasAspect : 0)
  return [
    flags,
    ...[x, y, width, height],
    ...[Math.max(1, least.width), Math.max(1, least.height)],
    ...[most.width || unlimited, most.height || unlimited],
    ...[0, 0],
    ...[...aspect(-1), ...aspect(1)],
    ...[0, 0],
    staticGravity,
  ]
}

/** The bounds at which all but the exempt part has the aspect ratio. */
export function fitToAspectRatio({ bounds, minimum, aspectRatio, aspectExempt }: Limits): Rectangle {
  if (aspectRatio === 0) return bounds
  const inner = { width: bounds.width - aspectExempt.width, height: bounds.height - aspectExempt.height }
  if (hasRatio(inner, aspectRatio)) return bounds
  const height = inner.width / aspectRatio + aspectExempt.height
  if (height >= minimum.height) return { ...bounds, height: Math.round(height) }
  const width = Math.round((minimum.height - aspectExempt.height) * aspectRatio + aspectExempt.width)
  return { ...bounds, width, height: minimum.height }
}

/** Clamps requested bounds to a window's size limits. */
export function withinLimits(bounds: Rectangle, { isResizable, minimum, maximum }: Limits): Rectangle {
  if (!isResizable) return bounds // The application can still resize it.
  const limit = (wish: number, least: number, most: number) => Math.max(least, most > 0 ? Math.min(wish, most) : wish)
  return {
    ...bounds,
    width: limit(bounds.width, minimum.width, maximum.width),
    height: limit(bounds.height, minimum.height, maximum.height),
  }
}

/**
 * The limits of a window with an aspect ratio give way to a size that the program sets. The new ratio and minimum can
 * only follow that size, and until then the window manager would force the old ones on it.
 */
export function limitsGivingWay({ width, height }: Rectangle, limits: Limits): Partial<Limits> {
  const { bounds, minimum, aspectRatio, aspectExempt } = limits
  if (aspectRatio === 0 || (width === bounds.width && height === bounds.height)) return {}
  return {
    aspectRatio: (width - aspectExempt.width) / (height - aspectExempt.height),
    minimum: { width: Math.min(minimum.width, width), height: Math.min(minimum.height, height) },
  }
}

import { setTimeout as delay } from 'node:timers/promises'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { screen, type BrowserWindow } from '@orvelle/shell/electron.ts'
import type { Size } from 'electron'
import { interpolateSize } from './interpolate-size.ts'
import { centreOf, withSize } from './window-geometry.ts'

const logger = rootLogger.namespace('browser-window-orvelle')
const stepMs = 16
/** A temporary maximum size that no intermediate size reaches. */
const openMaximum = 4000

export interface AnimatedResize {
  /** An omitted side keeps its size. */
  newSize: Partial<Size>
  /** Multiplies the sides of `newSize`. */
  zoom: number
  durationMs: number
  center?: boolean
  /** Lets the window grow beyond its maximum size, which then grows with it. */
  updateMaxSize?: boolean
}

/** Resizes a window in steps, about 60 a second, and resolves after the last one. */
export async function resizeAnimated(window: BrowserWindow, request: AnimatedResize): Promise<void> {
  const { newSize, zoom, durationMs, center, updateMaxSize } = request
  const from = sizeOf(window.getSize())
  const maximum = sizeOf(window.getMaximumSize())
  const to = {
    width: newSize.width == null ? from.width : Math.round(newSize.width * zoom),
    height: newSize.height == null ? from.height : Math.round(newSize.height * zoom),
  }
  if (updateMaxSize) window.setMaximumSize(openMaximum, openMaximum)

  if (to.width !== from.width || to.height !== from.height) {
    logger.info(`[Animation] Setting window height to: ${to.height} from: ${from.height}`)
    const startedAt = performance.now()
    for (let elapsedMs = 0; elapsedMs <= durationMs;) {
      await delay(stepMs)
      if (window.isDestroyed()) return
      elapsedMs = performance.now() - startedAt
      const size = interpolateSize(from, to, Math.min(1, elapsedMs / durationMs))
      const workArea = screen.getDisplayNearestPoint(centreOf(window.getBounds())).workArea
      window.setBounds(withSize(window.getBounds(), size, workArea))
      if (center) window.center()
    }
  }
  if (updateMaxSize) window.setMaximumSize(Math.max(maximum.width, to.width), Math.max(maximum.height, to.height))
}

const sizeOf = ([width = 0, height = 0]: number[]): Size => ({ width, height })

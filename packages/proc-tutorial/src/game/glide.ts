import type { Point } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import { delay } from 'es-toolkit'

const durationMs = 600
const stepMs = 16
const maxSteps = Math.floor(durationMs / stepMs)

const easeInOut = (share: number) => (1 - Math.cos(Math.PI * share)) / 2

/** Calls `moveTo` with the points of a smooth movement, and resolves after the last, which is exactly `to`. */
export async function glide(from: Point, to: Point, moveTo: (point: Point) => void): Promise<void> {
  const start = performance.now()
  for (let step = 1; step < maxSteps; step++) {
    const elapsedMs = performance.now() - start
    if (elapsedMs > durationMs) break
    const share = easeInOut(elapsedMs / durationMs)
    moveTo({ x: from.x + (to.x - from.x) * share, y: from.y + (to.y - from.y) * share })
    await delay(stepMs)
  }
  moveTo(to)
}

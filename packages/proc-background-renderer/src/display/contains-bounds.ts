import type { Bounds } from '@orvelle/lib-ipc/contracts/types/geometry.ts'

/** Does the inner rectangle lie in the outer one? They may share edges. */
export function containsBounds(outer: Bounds, inner: Bounds): boolean {
  return (
    inner.x >= outer.x &&
    inner.y >= outer.y &&
    inner.x + inner.width <= outer.x + outer.width &&
    inner.y + inner.height <= outer.y + outer.height
  )
}

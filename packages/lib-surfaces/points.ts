import type { Point, Size } from '@orvelle/lib-ipc/contracts/types/geometry.ts'

/** A position in a surface as fractions of its size, the form in which it travels between members. */
export function normalizePoint({ x, y }: Point, { width, height }: Size): Point {
  return { x: x / width, y: y / height }
}

export function denormalizePoint({ x, y }: Point, { width, height }: Size): Point {
  return { x: Math.round(x * width), y: Math.round(y * height) }
}

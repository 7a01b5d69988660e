import type { Bounds } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import { containsPoint } from '@orvelle/lib-surfaces/rectangles.ts'
import type { DesktopSurface } from '@orvelle/lib-surfaces/surface-state.ts'
import { expect, test } from 'vitest'
import { computeLayers } from './layers.ts'

const rect = (x: number, y: number, width: number, height: number): Bounds => ({ x, y, width, height })
const area = rect(0, 0, 1000, 800)

function surface(id: string, bounds: Bounds, fields: Partial<DesktopSurface>): DesktopSurface {
  const plain = { borderColorId: 0, shared: false, remote: false, title: '', owner: '' }
  return { id, surfaceType: 'window', bounds, workArea: bounds, ...plain, ...fields }
}

test('a window is drawn on only where nothing lies in front of it; a display everywhere', () => {
  const layers = computeLayers(
    [
      surface('display', area, { surfaceType: 'display', shared: true }),
      surface('box', area, { order: -1, seeThrough: true }),
      surface('front', rect(150, 150, 100, 100), { order: 0 }),
      surface('back', rect(100, 100, 400, 300), { order: 3, shared: true }),
      surface('middle', rect(200, 200, 100, 100), { order: 1 }),
      surface('elsewhere', rect(1200, 0, 100, 100), { order: 2 }),
    ],
    area,
  )
  const seenAt = (x: number, y: number) =>
    layers.filter(({ uncovered }) => uncovered.some((part) => containsPoint(part, { x, y }))).map((l) => l.surface.id)

  expect(seenAt(160, 290)).toEqual(['back', 'middle', 'front', 'box', 'display'])
  expect(seenAt(280, 280)).toEqual(['middle', 'front', 'box', 'display'])
  expect(seenAt(220, 220)).toEqual(['front', 'box', 'display'])
  expect(layers.flatMap(({ border }) => border ?? [])).toEqual([rect(102, 102, 397, 297)])
})

test('the border of a window that fills the work area stays inside it', () => {
  const [layer] = computeLayers([surface('full', rect(-4, -4, 1008, 808), { order: 0, shared: true })], area)
  expect(layer?.border).toEqual(rect(1, 1, 998, 798))
})

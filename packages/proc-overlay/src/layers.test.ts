import type { Bounds } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import { containsPoint } from '@orvelle/lib-surfaces/rectangles.ts'
import type { DesktopSurface } from '@orvelle/lib-surfaces/surface-state.ts'
import { expect, test } from 'vitest'
import { computeLayers } from './layers.ts'

const rect = (x: number, y: number, width: number, height: number): Bounds => ({ x, y, width, height })
const area = rect(0, 0, 1000, 800)

function surface(id: string, frame: Bounds, fields: Partial<DesktopSurface>): DesktopSurface {
  const plain = { borderColorId: 0, scaleFactor: 1, shared: false, remote: false, title: '', owner: '' }
  return { id, surfaceType: 'window', bounds: frame, frame, workArea: frame, ...plain, ...fields }
}

test('a window is drawn on where nothing lies in front of it but its own dialogs; a display everywhere', () => {
  const layers = computeLayers(
    [
      surface('display', area, { surfaceType: 'display', shared: true }),
      surface('box', area, { order: -1, seeThrough: true, bounds: rect(0, 120, 1000, 680) }),
      surface('front', rect(150, 150, 100, 100), { order: 0 }),
      surface('back', rect(100, 100, 400, 300), { order: 3, shared: true }),
      surface('dialog', rect(200, 200, 100, 100), { order: 1, partOf: ['back'] }),
      surface('elsewhere', rect(1000, 0, 100, 100), { order: 2 }),
    ],
    area,
  )
  const at = (x: number, y: number) => (part: Bounds) => containsPoint(part, { x, y })
  const seenAt = (x: number, y: number) =>
    layers.filter(({ uncovered }) => uncovered.some(at(x, y))).map(({ surface }) => surface.id)

  expect(seenAt(160, 290)).toEqual(['back', 'dialog', 'front', 'box', 'display'])
  expect(seenAt(280, 280)).toEqual(['back', 'dialog', 'front', 'box', 'display'])
  expect(seenAt(220, 220)).toEqual(['front', 'box', 'display'])
  expect(seenAt(120, 110)).toEqual(['box', 'display'])
  expect(layers[0]?.border?.uncovered.some(at(280, 280))).toBe(false)
})

test.for([
  ['surrounds the window', rect(100, 100, 400, 300), 1, rect(98, 98, 404, 304)],
  ["follows the display's scale", rect(100, 100, 400, 300), 2, rect(96, 96, 408, 308)],
  ['stays on the display of a maximized window', rect(-4, -4, 1008, 808), 1, rect(2, 2, 996, 796)],
  ['leaves the display with a window that does', rect(-50, 100, 400, 700), 1, rect(-52, 98, 404, 700)],
] as const)('the border %s', ([, frame, scaleFactor, line]) => {
  const [layer] = computeLayers([surface('window', frame, { order: 0, shared: true, scaleFactor })], area)
  expect(layer?.border).toMatchObject({ line, width: 4 * scaleFactor })
})

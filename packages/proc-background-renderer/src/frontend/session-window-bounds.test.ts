// @vitest-environment jsdom
import { LocalStorageKey } from '@orvelle/lib-ipc/preferences/local-storage-key.ts'
import { expect, test } from 'vitest'
import { defaultBounds, maybeGetPersistedSharingBounds } from './session-window-bounds.ts'

const bounds = { x: 0, y: 0, width: 1920, height: 1080 }
const display = { displayId: 1, bounds, workArea: { ...bounds, height: 1040 }, scaleFactor: 1, spaceId: 1 }

test('a new window opens in the upper right, and never over the left edge', () => {
  expect(defaultBounds(display.workArea, 1.5)).toEqual({ x: 618, y: 72, width: 1230, height: 833 })
  expect(defaultBounds({ x: 800, y: 0, width: 800, height: 860 }, 1).x).toBe(800)
})

test.each([
  ['{"x":0.5,"y":0.5,"width":0.6,"height":0.9}', { x: 768, y: 108, width: 1152, height: 972 }],
  ['{"x":-1,"y":0,"width":0,"height":2}', { x: 0, y: 0, width: 172, height: 1040 }],
  ['{"x":"0","y":0,"width":1,"height":1}', undefined],
  ['{', undefined],
])('the stored bounds %s give %o', (stored, expected) => {
  localStorage.setItem(LocalStorageKey.SHARING_WINDOW_BOUNDS, stored)
  expect(maybeGetPersistedSharingBounds(display)).toEqual(expected)
})

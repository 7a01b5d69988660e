import type { BrowserWindow } from '@orvelle/shell/electron.ts'
import { expect, test } from 'vitest'
import { applySizeLimits } from './size-limits.ts'

test.each([
  ['only a maximum width', { maxWidth: 320 }, { minimum: [0, 0], maximum: [320, 3000] }],
  ['only a minimum height', { minHeight: 450 }, { minimum: [1, 450], maximum: [0, 0] }],
  ['both minimums', { minHeight: 450, minWidth: 300.4 }, { minimum: [300, 450], maximum: [0, 0] }],
  ['a maximum of 0', { maxHeight: 0, maxWidth: 500 }, { minimum: [0, 0], maximum: [500, 0] }],
])('a window without limits gets %s', (_, constraints, expected) => {
  const limits = { minimum: [0, 0], maximum: [0, 0] }
  const window = {
    getMinimumSize: () => limits.minimum,
    getMaximumSize: () => limits.maximum,
    setMinimumSize: (...size: [number, number]) => (limits.minimum = size),
    setMaximumSize: (...size: [number, number]) => (limits.maximum = size),
  }
  applySizeLimits(window as unknown as BrowserWindow, constraints)
  expect(limits).toEqual(expected)
})

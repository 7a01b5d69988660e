// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { desktop, display } from '../testing/fake-desktop.ts'
import { startingDisplay } from './starting-display.ts'

test.each([
  ['the named one', 1, '3', 2],
  ['the last one used when the named one is not there', 3, '3', 3],
  ['the last one used', NaN, '3', 3],
  ['the primary one when the last one used is gone', NaN, '9', 1],
  ['the primary one at the first start', NaN, '', 1],
])('starts on %s', async (_title, index, savedId, chosen) => {
  desktop.displays = [display(1, 0), display(2, 1280), display(3, 2560)]
  localStorage.setItem('display-id-for-settings-window', savedId)
  expect((await startingDisplay(index)).displayId).toBe(chosen)
})

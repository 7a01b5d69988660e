import { expect, test } from 'vitest'
import { parseMediaSourceId } from './parse-media-source-id.ts'

test.each([
  ['window:4711:0', 4711],
  ['screen:0:0', -1],
  ['', -1],
])('the window number in "%s" is %i', (id, number) => {
  expect(parseMediaSourceId(id)).toBe(number)
})

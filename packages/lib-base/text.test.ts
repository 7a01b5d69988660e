import { expect, test } from 'vitest'
import { possessive } from './text.ts'

test('a possessive adds an apostrophe, and an s unless the name ends in a lower-case s', () => {
  expect(['Ann', 'James', 'JAMES'].map(possessive)).toEqual(["Ann's", "James'", "JAMES's"])
})

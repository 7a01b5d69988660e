import { expect, test } from 'vitest'
import { findMatches, patternOf, splitAtMatches } from './find-matches.ts'

test.each([
  [{ text: 'A.' }, ['b', 'a.', 'aa']],
  [{ text: 'A', caseSensitive: true }, undefined],
  [{ text: 'a*', regexEnabled: true }, ['b', 'a', '.', 'aa', '']],
  [{ text: '^', regexEnabled: true }, ['ba.aa']],
])('%j in "ba.aa"', (query, pieces) => {
  const matches = findMatches('ba.aa', patternOf({ caseSensitive: false, regexEnabled: false, ...query }))
  expect(matches.length > 0 ? splitAtMatches('ba.aa', matches) : undefined).toEqual(pieces)
})

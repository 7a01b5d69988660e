import { expect, test } from 'vitest'
import { possessiveFirstName } from './possessive-first-name.ts'

test.each([
  ['Ana Maria', "Ana's"],
  ['CHRIS', "CHRIS'"],
  ['this', undefined],
  [' Lena', undefined],
  [null, undefined],
])('%j gives %j', (userName, expected) => {
  expect(possessiveFirstName(userName)).toBe(expected)
})

import { expect, test } from 'vitest'
import { suggestName } from './room-name.ts'

const firstFive = ['', 'second ', 'third ', 'fourth ', 'fifth '].map((ordinal) => `My ${ordinal}Orvelle`)

test.each([
  ['James', ["james's orvelle"], "James's Orvelle"],
  ['', firstFive.slice(0, 2), 'My third Orvelle'],
  ['', [...firstFive, 'My Orvelle 6'], 'My Orvelle 7'],
])('%j with the rooms %j is offered %j', (firstName, taken, suggestion) => {
  expect(suggestName(firstName, taken)).toBe(suggestion)
})

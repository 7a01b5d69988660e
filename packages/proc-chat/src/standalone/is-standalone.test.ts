import { expect, test } from 'vitest'
import { isStandalone } from './is-standalone.ts'

test.each([
  ['http://orvelle.localhost/?window.id=3', false],
  ['http://orvelle.localhost/?window.id=3&standalone=true', true],
  ['http://orvelle.localhost/?window.id=3&standalone=TRUE', false],
  ['http://127.0.0.1:5173/', true],
  ['http://127.0.0.1:5173/?window.id=3', false],
])('%s: %s', (address, isOn) => expect(isStandalone(new URL(address))).toBe(isOn))

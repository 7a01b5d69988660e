import { expect, test } from 'vitest'
import { clientAddressOf } from './client-address.ts'

test.each([
  ['::ffff:192.0.2.1', '192.0.2.1'],
  ['2001:db8:1:2:3:4:5:6', '2001:db8:1:2'],
  ['2001:db8::6', '2001:db8:0:0'],
])('the client %s counts as %s', (address, counted) => {
  expect(clientAddressOf({ 'x-forwarded-for': address })).toBe(counted)
})

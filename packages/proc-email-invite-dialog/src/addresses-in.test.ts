import { expect, test } from 'vitest'
import { addressesIn } from './addresses-in.ts'

test.each([
  ['ann@example.com', ['ann@example.com']],
  ['\t ann@example.com ,\nbob@example.com,ann@example.com ', ['ann@example.com', 'bob@example.com', 'ann@example.com']],
  ['', undefined],
  [' , ', undefined],
  ['ann@example.com,', undefined],
  ['ann@example.com bob@example.com', undefined],
  ['ann@example.com;bob@example.com', undefined],
  ['ann@example.com,bob', undefined],
])('%j contains the addresses %j', (list, addresses) => expect(addressesIn(list)).toEqual(addresses))

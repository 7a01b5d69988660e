import { expect, test } from 'vitest'
import { readRtcp } from './rtcp.ts'

test('limits the arrivals of a whole compound packet', () => {
  const thousandsLost = Buffer.from('8fcd0005000000010000000200001000000000001fff0000', 'hex')
  const messages = readRtcp(Buffer.concat(Array.from({ length: 58 }, () => thousandsLost)))
  expect(messages.flatMap((message) => (message.kind === 'arrivals' ? message.arrivals : [])).length).toBe(4096)
})

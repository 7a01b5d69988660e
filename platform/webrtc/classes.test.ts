import { initLogger } from '@orvelle/native/native-log.ts'
import { expect, test, vi } from 'vitest'
import { RTCPeerConnection } from './classes.ts'

test('a listener that fails is reported, and the others still get the event', async () => {
  const report = vi.fn()
  initLogger(report)
  const connection = new RTCPeerConnection()
  connection.addEventListener('negotiationneeded', () => {
    throw new Error('gone')
  })
  const heard = new Promise((resolve) => (connection.onnegotiationneeded = resolve))
  connection.createDataChannel('talk')
  await heard
  expect(report).toHaveBeenCalledWith(expect.stringContaining('gone'))
  connection.close()
})

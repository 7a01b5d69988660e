import { expect, test, vi } from 'vitest'
import { RTCPeerConnection } from './classes.ts'

test('a listener that fails is reported, and the others still get the event', async () => {
  const report = vi.spyOn(console, 'error').mockReturnValue()
  const connection = new RTCPeerConnection()
  const error = new Error('gone')
  connection.addEventListener('negotiationneeded', () => {
    throw error
  })
  const heard = new Promise((resolve) => (connection.onnegotiationneeded = resolve))
  connection.createDataChannel('talk')
  await heard
  expect(report).toHaveBeenCalledWith(expect.any(String), error)
  connection.close()
})

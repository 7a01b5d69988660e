import { expect, test } from 'vitest'
import { tracedPeerConnection } from './traced-peer-connection.ts'

class Connection extends EventTarget {
  close(): void {}
  async createOffer(): Promise<unknown> {
    return { type: 'offer', sdp: 'v=0' }
  }
  async setLocalDescription(): Promise<void> {
    throw new Error('refused')
  }
}

test('traces a connection under one id without changing its behaviour', async () => {
  const entries: unknown[][] = []
  const Traced = tracedPeerConnection(Connection as unknown as typeof RTCPeerConnection, (name, id, readValue) =>
    entries.push([name, id, readValue()]),
  ) as new (configuration?: RTCConfiguration, constraints?: unknown) => RTCPeerConnection
  new Traced().close()
  const server = { urls: 'turn:relay', username: 'ann', credential: 'secret' }
  const connection = new Traced({ iceServers: [server] }, { optional: [{ rtcStatsSFUP2P: true }] })
  expect(await connection.createOffer()).toEqual({ type: 'offer', sdp: 'v=0' })
  await expect(connection.setLocalDescription()).rejects.toThrow('refused')
  connection.close()

  expect(entries.filter(([, id]) => id === 'PC_1_p2p').map(([name, , value]) => [name, value])).toEqual([
    ['create', { iceServers: [{ urls: 'turn:relay', username: 'ann' }], browserType: 'webkit' }],
    ['constraints', { optional: [{ rtcStatsSFUP2P: true }] }],
    ['createOffer', undefined],
    ['createOfferOnSuccess', { type: 'offer', sdp: 'v=0' }],
    ['setLocalDescription', undefined],
    ['setLocalDescriptionOnFailure', 'Error: refused'],
    ['close', undefined],
  ])
})

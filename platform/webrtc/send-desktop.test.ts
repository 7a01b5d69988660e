import { exactPictureFormat } from '@orvelle/native/pictures/exact-picture.ts'
import { createVideoFrame } from '@orvelle/native/pictures/video-frame.ts'
import { expect, test, vi } from 'vitest'
import { PictureLink } from './picture-link.ts'
import { PictureRelay } from './picture-relay.ts'
import { sendDesktop } from './send-desktop.ts'

const track = {} as MediaStreamTrack

/** A connection that carries the track. */
function connect(): PictureLink {
  return new PictureLink({
    getTransceivers: () => [{ sender: { track }, direction: 'sendrecv' }],
  } as unknown as RTCPeerConnection)
}

test('the capture knows who is to see it, over a direct connection and over the server', () => {
  const capture = { setReceivers: vi.fn(), noteShown: vi.fn() }
  const { onFrame } = sendDesktop({ track, source: { onFrame: vi.fn() } as never, capture: () => capture })
  const receivers = () => {
    onFrame(createVideoFrame(2, 2))
    return capture.setReceivers.mock.lastCall?.[0] as unknown
  }
  const others = ['Bob']
  const relay = new PictureRelay(() => others)
  const server = connect()
  expect(receivers()).toEqual(['Bob'])
  others.push('Carl')
  expect(receivers()).toEqual(['Bob', 'Carl'])

  const direct = connect()
  const channel = { label: exactPictureFormat, readyState: 'open', send: vi.fn() }
  direct.accept(Object.assign(new EventTarget(), channel) as unknown as RTCDataChannel)
  expect(receivers()).toEqual(['direct', 'Bob', 'Carl'])
  server.end(vi.fn())
  expect(receivers()).toEqual(['direct'])
  direct.end(vi.fn())
  relay.end()
  expect(receivers()).toEqual([])
})

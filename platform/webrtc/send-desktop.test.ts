import { exactPictureFormat } from '@orvelle/native/pictures/exact-picture.ts'
import { createVideoFrame } from '@orvelle/native/pictures/video-frame.ts'
import { expect, test, vi } from 'vitest'
import { PictureLink } from './picture-link.ts'
import { sendDesktop } from './send-desktop.ts'

const track = {} as MediaStreamTrack

/** A connection that carries the track. */
function connect(): PictureLink {
  return new PictureLink({
    getTransceivers: () => [{ sender: { track }, direction: 'sendrecv' }],
  } as unknown as RTCPeerConnection)
}

test('a picture is encoded unless its only viewer gets it without loss', () => {
  const [source, noteShown] = [{ onFrame: vi.fn() }, vi.fn()]
  const { onFrame } = sendDesktop({ track, source: source as never, noteShown })
  const isEncoded = (isExact: boolean) => {
    source.onFrame.mockClear()
    onFrame(createVideoFrame(2, 2), isExact)
    return source.onFrame.mock.calls.length === 1
  }
  const direct = connect()
  expect(isEncoded(true)).toBe(true)
  direct.accept(Object.assign(new EventTarget(), { label: exactPictureFormat, readyState: 'open' }) as RTCDataChannel)
  expect([isEncoded(true), isEncoded(false)]).toEqual([false, true])

  const server = connect() // A third member has joined.
  expect(isEncoded(true)).toBe(true)
  server.end()
  expect(isEncoded(true)).toBe(false)
  direct.end()
  expect(isEncoded(true)).toBe(true)
  expect(noteShown).toHaveBeenLastCalledWith(undefined)
})

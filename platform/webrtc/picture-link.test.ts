import { canScroll, exactPictureFormat } from '@orvelle/native/pictures/exact-picture.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { PictureLink } from './picture-link.ts'

/** Two ends of a data channel. What one sends waits until `deliver` hands it to the other, which returns its size. */
function openChannel() {
  const ends = [new EventTarget(), new EventTarget()] as const
  const waiting = ends.map((): (string | Uint8Array)[] => [])
  const deliver = (from: 0 | 1, count = Infinity) => {
    const messages = waiting[from]!.splice(0, count)
    for (const message of messages) {
      const data = typeof message === 'string' ? message : message.slice().buffer
      ends[1 - from]!.dispatchEvent(Object.assign(new Event('message'), { data }))
    }
    return messages
  }
  const channels = ends.map((end, index) => {
    const send = (message: string | Uint8Array) => void waiting[index]!.push(message)
    return Object.assign(end, { label: exactPictureFormat, readyState: 'open', send }) as unknown as RTCDataChannel
  })
  return { channels, deliver }
}

function openLinks() {
  const { channels, deliver } = openChannel()
  const [sharer, viewer] = channels.map((channel) => {
    const link = new PictureLink({} as RTCPeerConnection)
    link.accept(channel)
    return link
  }) as [PictureLink, PictureLink]
  return { sharer, viewer, deliver }
}

const picture = Uint8Array.from({ length: 500_000 }, (_, index) => index % 251)

test('a busy viewer gets no more of a picture than its system keeps, and in the end the whole', () => {
  vi.useFakeTimers() // On a long way, more would be in flight.
  onTestFinished(() => void vi.useRealTimers())
  const { sharer, viewer, deliver } = openLinks()
  const onShown = vi.fn()
  const onPicture = vi.fn()
  sharer.listen(onShown)
  viewer.watch(onPicture)
  deliver(1)
  expect(onShown).toHaveBeenCalledWith(0)

  sharer.send(picture)
  for (let parts = deliver(0); parts.length > 0; parts = deliver(0)) {
    expect(parts.reduce((sum, { length }) => sum + length, 0)).toBeLessThan(100_000)
    deliver(1)
  }
  expect(onPicture).toHaveBeenCalledExactlyOnceWith(picture.buffer)
})

test('an older viewer gets the whole picture at once, and an older sharer is asked as ever', () => {
  const { channels, deliver } = openChannel()
  const link = new PictureLink({} as RTCPeerConnection)
  link.accept(channels[0]!)
  const parts: Uint8Array[] = []
  channels[1]!.addEventListener('message', ({ data }: MessageEvent<ArrayBuffer>) => parts.push(new Uint8Array(data)))
  channels[1]!.send('0')
  deliver(1)
  link.send(picture)
  deliver(0)
  expect(Buffer.concat(parts.map((part) => part.subarray(1))).equals(picture)).toBe(true)
  expect(parts.map(([first]) => first === 1)).toEqual(parts.map((part) => part === parts.at(-1)))

  link.watch(() => {})
  expect(deliver(0).map(Number)).toEqual([canScroll, 0])
})

test.each(['sharer', 'viewer'] as const)('when the %s closes the connection, neither end sends any more', (closing) => {
  const { sharer, viewer, deliver } = openLinks()
  const deliverAll = () => [deliver(0), deliver(1)]
  viewer.watch(() => {})
  deliver(1)
  sharer.send(picture)
  const close = vi.fn(() => expect(deliverAll()).toEqual([[], []]))
  const link = { sharer, viewer }[closing]
  link.end(close)
  expect(close).not.toHaveBeenCalled()
  while (deliverAll().some(({ length }) => length > 0));
  expect(close).toHaveBeenCalledOnce()
  sharer.send(picture)
  viewer.tellShown(1)
  expect(deliverAll()).toEqual([[], []])
})

test('a connection whose other end no longer answers is closed all the same', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const link = new PictureLink({} as RTCPeerConnection)
  link.accept(openChannel().channels[0]!)
  const close = vi.fn()
  link.end(close)
  vi.runAllTimers()
  expect(close).toHaveBeenCalledOnce()
})

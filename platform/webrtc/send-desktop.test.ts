import { createVideoFrame } from '@orvelle/native/pictures/video-frame.ts'
import { expect, test, vi } from 'vitest'
import { PictureRelay } from './picture-relay.ts'
import { sendDesktop } from './send-desktop.ts'

test('the capture knows who is to see it', () => {
  const capture = { setReceivers: vi.fn(), noteShown: vi.fn() }
  const { onFrame } = sendDesktop({ source: { onFrame: vi.fn() } as never, capture: () => capture })
  const receivers = () => {
    onFrame(createVideoFrame(2, 2))
    return capture.setReceivers.mock.lastCall?.[0] as unknown
  }
  const others = ['Bob']
  const relay = new PictureRelay(() => others)
  expect(receivers()).toEqual(['Bob'])
  others.push('Carl')
  expect(receivers()).toEqual(['Bob', 'Carl'])
  relay.end()
  expect(receivers()).toEqual([])
})

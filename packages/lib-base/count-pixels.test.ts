import { expect, test } from 'vitest'
import { countPixels } from './count-pixels.ts'

const png = '89504e470d0a1a0a0000000d494844520000001e00000014'
const gifScreen = '4749463839610a000a00800000000000ffffff'
const frame = '2c000000001e001400'
const jpegFrame = 'ffc00011080014001e03'

test.each([
  ['a PNG file', png, 600],
  ['a JPEG file', `ffd8ffe00004ffc2ffff${jpegFrame.slice(2)}`, 600],
  ['a JPEG file that hides its frame behind a marker without a length', `ffd8ffd00004${jpegFrame}`, undefined],
  ['a GIF file whose first frame is larger than its screen', `${gifScreen}21fe0268690021fe00${frame}`, 600],
  ['a lossy WebP file', '524946463a0000005745425056503820300000003003009d012a1e001400', 600],
  ['a lossless WebP file', '524946461c000000574542505650384c0f0000002f1dc00400', 600],
  ['an extended WebP file', '524946460000000057454250565038580a000000200000001d0000130000', 600],
  ['a picture that is cut off', png.slice(0, 40), undefined],
  ['another file', Buffer.from('BM, and no picture at all').toString('hex'), undefined],
])('%s', (_name, hex, pixels) => {
  expect(countPixels(Buffer.from(hex, 'hex'))).toBe(pixels)
})

import { expect, test } from 'vitest'
import { PicturePacker } from '../capture/picture-packer.ts'
import { PictureUnpacker } from '../rendering/picture-unpacker.ts'
import type { PixelPicture } from './exact-picture.ts'

const [width, height] = [640, 40]

function pictureOf(colourAt: (index: number) => number, size = { width, height }): PixelPicture {
  const pixels = Uint32Array.from({ length: size.width * size.height }, (_, index) => colourAt(index))
  return { ...size, pixels, places: [{ id: 0xfedcba98, x: 0, y: 16, width: 301, height: 21 }], takenAt: 7 }
}
const page = pictureOf((index) => Math.imul(index, 0x9e3779b1) >>> 8)
const typed = { ...page, pixels: page.pixels.with(width * 35, 0xffffff), takenAt: 8 }
const enlarged = pictureOf((index) => index % 0x100, { width: 1280, height })

test('pictures arrive as they were, and only what has changed is sent', () => {
  const [packer, unpacker] = [new PicturePacker(), new PictureUnpacker()]
  const sizes = [page, typed, typed, enlarged].map((picture) => {
    const packed = packer.pack(picture)!
    expect(unpacker.unpack(packed.buffer)).toEqual(picture)
    return packed.length
  })
  expect(sizes[1]).toBeLessThan(sizes[0]! / 10)
})

test('a picture that packs badly is left to the video, and the next one still arrives whole', () => {
  const [packer, unpacker] = [new PicturePacker(), new PictureUnpacker()]
  unpacker.unpack(packer.pack(page)!.buffer)
  const photo = pictureOf(() => Math.random() * 0x1000000, { width, height: 400 })
  expect(packer.pack(photo)).toBeUndefined()
  expect(unpacker.unpack(packer.pack(typed)!.buffer)).toEqual(typed)
})

test.each<[string, (bytes: Uint8Array, numbers: Uint32Array) => unknown]>([
  ['that is too large', (_, numbers) => numbers.fill(0xffff, 0, 2)],
  ['whose rows lie outside of it', (_, numbers) => (numbers[2] = 1)],
  ['whose places lie outside of it', (_, numbers) => (numbers[9] = width + 1)],
  ['with fewer places than it names', (_, numbers) => (numbers[5] = 0xffffffff)],
  ['with more pixels than it names', (_, numbers) => (numbers[1] = numbers[3] = height - 1)],
  ['that cannot be unpacked', (bytes) => bytes.fill(1, 48)],
])('a picture %s is refused', (_, spoil) => {
  const packed = new PicturePacker().pack(page)!
  spoil(packed, new Uint32Array(packed.buffer, 0, 10))
  expect(new PictureUnpacker().unpack(packed.buffer)).toBeUndefined()
})

test('a change is refused without the picture that it belongs to', () => {
  const packer = new PicturePacker()
  packer.pack(page)
  expect(new PictureUnpacker().unpack(packer.pack(typed)!.buffer)).toBeUndefined()
})

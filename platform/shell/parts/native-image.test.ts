import { expect, test, vi } from 'vitest'
import { nativeImage, NativeImage } from './native-image.ts'

const red = 'ff0000ff'

test('a picture survives being written and read again', () => {
  const pixels = Uint8Array.from({ length: 7 * 5 * 4 }, (_, i) => (i * 37) % 256)
  const image = new NativeImage({ width: 7, height: 5, pixels })

  expect(nativeImage.createFromBuffer(image.toPNG()).bitmap).toEqual(image.bitmap)
  expect(nativeImage.createFromDataURL(image.toDataURL()).getSize()).toEqual({ width: 7, height: 5 })
})

// Red, green, blue over white, black, red, as other programs write it.
test.each([
  [
    '16 bits, interlaced, green half see-through',
    'iVBORw0KGgoAAAANSUhEUgAAAAMAAAACEAYAAAG644rPAAAAIklEQVQI103JsQ0AMAyAME7P587QDGVAQkTVc3A1k6P/xQJufBjp1mDTgAAAAABJRU5ErkJggg==',
    `${red}00ff00800000ffffffffffff000000ff${red}`,
  ],
  [
    'colours from a palette',
    'iVBORw0KGgoAAAANSUhEUgAAAAMAAAACCAMAAACqqpYoAAAAD1BMVEX/AAAA/wAAAP////8AAAAr9b0sAAAAEElEQVQI12NgYGRiYGZhAAAAKQALBldIwwAAAABJRU5ErkJggg==',
    `${red}00ff00ff0000ffffffffffff000000ff${red}`,
  ],
  [
    'no alpha, black counts as see-through',
    'iVBORw0KGgoAAAANSUhEUgAAAAMAAAACCAIAAAASFvFNAAAABnRSTlMAAAAAAABupgeRAAAAEklEQVQI12P4z8DAAMH//0PZAEfMBvpp2NyiAAAAAElFTkSuQmCC',
    `${red}00ff00ff0000ffffffffffff00000000${red}`,
  ],
])('reads a picture with %s', (_, file, pixels) => {
  const image = nativeImage.createFromDataURL(`data:image/png;base64,${file}`)

  expect(Buffer.from(image.bitmap.pixels).toString('hex')).toBe(pixels)
})

test('a missing, damaged or foreign file gives an empty picture', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const whole = new NativeImage({ width: 2, height: 2, pixels: new Uint8Array(16) }).toPNG()

  const images = [
    nativeImage.createFromPath('/no/such/picture.png'),
    nativeImage.createFromBuffer(whole.subarray(0, -30)),
    nativeImage.createFromBuffer(Buffer.from('GIF89a')),
  ]

  expect(images.map((image) => image.isEmpty())).toEqual([true, true, true])
})

test('resizing keeps the proportions, the middle colours and no dark fringe around see-through parts', () => {
  const halfRed = new NativeImage({
    width: 4,
    height: 2,
    pixels: Uint8Array.from(Array.from({ length: 8 }, (_, i) => (i % 4 < 2 ? [255, 0, 0, 255] : [0, 0, 0, 0])).flat()),
  })

  const small = halfRed.resize({ width: 2 })
  const large = halfRed.resize({ width: 8, height: 8 })

  expect(small.getSize()).toEqual({ width: 2, height: 1 })
  expect([...small.bitmap.pixels.subarray(0, 3)]).toEqual([255, 0, 0])
  expect([...large.bitmap.pixels.subarray(0, 4)]).toEqual([255, 0, 0, 255])
  expect([...large.bitmap.pixels.subarray(12, 15)]).toEqual([255, 0, 0]) // half see-through, still pure red
})

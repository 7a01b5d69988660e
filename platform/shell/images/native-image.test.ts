import { expect, test, vi } from 'vitest'
import { nativeImage, NativeImage } from './native-image.ts'

test('a picture survives being written and read again', async () => {
  const pixels = Uint8Array.from({ length: 7 * 5 * 4 }, (_, i) => (i * 37) % 256)
  const image = new NativeImage({ width: 7, height: 5, pixels })

  expect(nativeImage.createFromBuffer(await image.toPNG()).bitmap).toEqual(image.bitmap)
})

test('reads a picture without alpha as other programs write it', () => {
  const file = 'iVBORw0KGgoAAAANSUhEUgAAAAMAAAACCAIAAAASFvFNAAAAEklEQVQI12P4z8DAAMH//0PZAEfMBvpp2NyiAAAAAElFTkSuQmCC'
  const { bitmap } = nativeImage.createFromBuffer(Buffer.from(file, 'base64'))

  const [red, green, blue, white, black] = ['ff0000ff', '00ff00ff', '0000ffff', 'ffffffff', '000000ff']
  expect(Buffer.from(bitmap.pixels).toString('hex')).toBe([red, green, blue, white, black, red].join(''))
})

test('a missing, damaged or foreign file gives an empty picture', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const whole = await new NativeImage({ width: 2, height: 2, pixels: new Uint8Array(16) }).toPNG()

  const images = [
    nativeImage.createFromPath('/no/such/picture.png'),
    nativeImage.createFromBuffer(whole.subarray(0, -30)),
    nativeImage.createFromBuffer(Buffer.from('GIF89a')),
  ]

  expect(images.map((image) => image.isEmpty())).toEqual([true, true, true])
})

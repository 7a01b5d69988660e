import { expect, test } from 'vitest'
import { NativeImage } from '../images/native-image.ts'
import { windowIcon } from './window-icon.ts'

test('an overlay covers the icon where it is not transparent', () => {
  const [width = 0, height = 0, ...plain] = windowIcon()
  const pixels = new Uint8Array(4 * width * height)
  pixels.set([231, 76, 60, 255], 4)
  const [, , first, second, ...others] = windowIcon(new NativeImage({ width, height, pixels }))
  expect([first, second! >>> 0]).toEqual([plain[0], 0xffe74c3c])
  expect(others).toEqual(plain.slice(2))
})

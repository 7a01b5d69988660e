import { readFileSync } from 'node:fs'
import type { NativeImage as ElectronImage, Size } from 'electron'
import { decodePng, encodePng, type Bitmap } from './png.ts'

const opaque = 0xff000000

/** An image in memory. An image that could not be read is empty. */
export class NativeImage implements Pick<ElectronImage, 'getSize' | 'isEmpty'> {
  readonly bitmap: Bitmap

  constructor(bitmap: Bitmap = { width: 0, height: 0, pixels: new Uint8Array() }) {
    this.bitmap = bitmap
  }

  /** Creates an opaque image from the X server's pixel format. */
  static fromBgra(bytes: Buffer, width: number, height: number): NativeImage {
    const words = new Uint32Array(new Uint8Array(bytes).buffer)
    for (let at = 0; at < words.length; at++) {
      const bgra = words[at]!
      words[at] = opaque | ((bgra & 0xff) << 16) | (bgra & 0xff00) | ((bgra >> 16) & 0xff)
    }
    return new NativeImage({ width, height, pixels: new Uint8Array(words.buffer) })
  }

  isEmpty(): boolean {
    return this.bitmap.pixels.length === 0
  }

  getSize(): Size {
    return { width: this.bitmap.width, height: this.bitmap.height }
  }

  /** Returns the pixels in the X server's format. */
  toPremultipliedBgra(): Buffer {
    const { pixels } = this.bitmap
    const bytes = Buffer.alloc(pixels.length)
    for (let at = 0; at < pixels.length; at += 4) {
      const alpha = pixels[at + 3]!
      const level = (channel: number) => Math.round((pixels[at + channel]! * alpha) / 255)
      bytes.set([level(2), level(1), level(0), alpha], at)
    }
    return bytes
  }

  async toPNG(): Promise<Buffer> {
    return this.isEmpty() ? Buffer.alloc(0) : encodePng(this.bitmap)
  }
}

/** Reads PNG. As in Electron, a missing or unreadable picture is an empty one and not an error. */
export const nativeImage = {
  createFromPath: (path: string) => imageFrom(() => readFileSync(path)),
  createFromBuffer: (file: Buffer) => imageFrom(() => file),
}

function imageFrom(read: () => Buffer): NativeImage {
  try {
    return new NativeImage(decodePng(read()))
  } catch (error) {
    console.warn('Picture left empty:', error instanceof Error ? error.message : error)
    return new NativeImage()
  }
}

import { readFileSync } from 'node:fs'
import type { NativeImage as ElectronImage, Size } from 'electron'
import { decodePng, encodePng, type Bitmap } from './png.ts'

/** An image in memory. An image that could not be read is empty. */
export class NativeImage implements Pick<ElectronImage, 'getSize' | 'isEmpty' | 'toDataURL' | 'toPNG'> {
  readonly bitmap: Bitmap

  constructor(bitmap: Bitmap = { width: 0, height: 0, pixels: new Uint8Array() }) {
    this.bitmap = bitmap
  }

  /** Creates an opaque image from the X server's pixel format. */
  static fromBgra(bytes: Buffer, width: number, height: number): NativeImage {
    const pixels = new Uint8Array(bytes.length)
    for (let at = 0; at < bytes.length; at += 4) {
      pixels.set([bytes[at + 2]!, bytes[at + 1]!, bytes[at]!, 255], at)
    }
    return new NativeImage({ width, height, pixels })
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

  toPNG(): Buffer {
    return this.isEmpty() ? Buffer.alloc(0) : encodePng(this.bitmap)
  }

  toDataURL(): string {
    return `data:image/png;base64,${this.toPNG().toString('base64')}`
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

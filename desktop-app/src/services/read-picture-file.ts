import { readFile, stat } from 'node:fs/promises'
import { countPixels } from '@orvelle/lib-base/count-pixels.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'

const logger = rootLogger.namespace('picture-chooser')
const largestFileBytes = 50 * 1024 * 1024
const maxPixels = 50_000_000

/** Returns no bytes for anything but a readable, regular file with a picture that can be decoded safely. */
export async function readPictureFile(path: string): Promise<Uint8Array<ArrayBuffer>> {
  try {
    const file = await stat(path)
    if (file.isFile() && file.size <= largestFileBytes) {
      const bytes = new Uint8Array(await readFile(path))
      if ((countPixels(bytes) ?? Infinity) <= maxPixels) return bytes
    }
  } catch (error) {
    logger.warn('Failed to read the chosen picture', { error: String(error) })
  }
  return new Uint8Array()
}

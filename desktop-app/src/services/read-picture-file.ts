import { readFile, stat } from 'node:fs/promises'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'

const logger = rootLogger.namespace('picture-chooser')
const largestFileBytes = 50 * 1024 * 1024

/** Returns no bytes for anything but a readable, regular file of a picture's size. */
export async function readPictureFile(path: string): Promise<Uint8Array<ArrayBuffer>> {
  try {
    const file = await stat(path)
    if (file.isFile() && file.size <= largestFileBytes) return new Uint8Array(await readFile(path))
  } catch (error) {
    logger.warn('Failed to read the chosen picture', { error: String(error) })
  }
  return new Uint8Array()
}

import { readFileSync } from 'node:fs'
import { messageOf } from '@orvelle/lib-base/is-error.ts'

/** Returns the parsed file, or undefined if it doesn't exist. */
export function readJsonFile(file: string): unknown {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw new Error(`${file} can't be read: ${messageOf(error)}`, { cause: error })
  }
}

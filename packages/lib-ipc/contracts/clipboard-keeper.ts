import { defineService } from '../rpc/service-descriptor.ts'

/**
 * Keeps the user's clipboard, with all its formats, while a member's paste or copy passes through it. The main process
 * serves it to the background process alone.
 */
export interface ClipboardKeeper {
  /** Saves the clipboard and empties it. */
  setAside(): Promise<void>
  restore(): Promise<void>
}

export const clipboardKeeper = defineService<ClipboardKeeper>('clipboard-keeper', {
  setAside: 'function',
  restore: 'function',
})

import { type Api, call, service } from '../rpc/service-descriptor.ts'

/**
 * Keeps the user's clipboard, with all its formats, while a member's paste or copy passes through it. The main process
 * serves it to the background process alone.
 */
export const clipboardKeeper = service('clipboard-keeper', {
  /** Saves the clipboard and empties it. */
  setAside: call<() => Promise<void>>(),
  restore: call<() => Promise<void>>(),
})
export type ClipboardKeeper = Api<typeof clipboardKeeper>

import { pageChannel } from '../process/page-channel.ts'

/** The main process serves this channel to the background window only. */
export const signInKeyChannel = 'orvelle.sign-in-key'

/** Returns the key that encrypts the stored sign-in; an empty key means no encryption. */
export function signInKey(): string {
  const key: unknown = pageChannel()?.sendSync(signInKeyChannel)
  if (typeof key !== 'string') throw new Error('The key of the stored sign-in is for the background process alone')
  return key
}

import { pageChannel } from '../rpc/page-channel.ts'

/** Only the background process's window answers on it. */
export const signInKeyChannel = 'orvelle.sign-in-key'

/** The key that encrypts the stored sign-in; empty when it is to be stored as it is. */
export function signInKey(): string {
  const key: unknown = pageChannel()?.sendSync(signInKeyChannel)
  if (typeof key !== 'string') throw new Error('The key of the stored sign-in is for the background process alone')
  return key
}

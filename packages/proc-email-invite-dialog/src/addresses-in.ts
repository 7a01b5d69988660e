import { isEmailAddress } from '@orvelle/lib-ipc/helpers/is-email-address.ts'

/** The addresses of a list with commas between them, or nothing when any piece of it isn't one. */
export function addressesIn(list: string): string[] | undefined {
  const pieces = list.replace(/\s+/g, '').split(',')
  return pieces.every(isEmailAddress) ? pieces : undefined
}

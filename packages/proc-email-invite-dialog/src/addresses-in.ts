import { isEmailAddress } from '@orvelle/lib-base/is-email-address.ts'

/** Splits a comma-separated list of addresses. Returns undefined if any entry is invalid. */
export function addressesIn(list: string): string[] | undefined {
  const pieces = list.replace(/\s+/g, '').split(',')
  return pieces.every(isEmailAddress) ? pieces : undefined
}

const openSchemes = ['http:', 'https:', 'ftp:', 'mailto:', 'ms-settings:', 'x-apple.systempreferences:']

/**
 * Returns a URL that is safe to open with the desktop's default application. URLs also come from other users, and some
 * schemes run programs, so this throws for any scheme that is not listed.
 */
export function externalAddress(text: string): string {
  const address = URL.parse(text)
  if (!address) throw new Error('Not an address that can be opened')
  if (!openSchemes.includes(address.protocol)) throw new Error(`Addresses with ${address.protocol} are not opened`)
  return address.href
}

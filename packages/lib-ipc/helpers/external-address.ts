const openSchemes = ['http:', 'https:', 'ftp:', 'mailto:', 'ms-settings:', 'x-apple.systempreferences:']

/**
 * The address as it may be handed to the desktop's own programs. Addresses come from other people too, and a desktop
 * has schemes that run things: any but these throws.
 */
export function externalAddress(text: string): string {
  const address = URL.parse(text)
  if (!address) throw new Error('Not an address that can be opened')
  if (!openSchemes.includes(address.protocol)) throw new Error(`Addresses with ${address.protocol} are not opened`)
  return address.href
}

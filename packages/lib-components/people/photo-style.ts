const googlePhotoHost = 'googleusercontent.com'

/** The style of a block that shows a member's photo, large enough for every tile; nothing for a member without one. */
export function photoStyle(photo?: string | null): { backgroundImage: string } | undefined {
  if (!photo) return undefined
  const address = photo.includes(googlePhotoHost) ? `${photo.split('=s', 1)[0]}=s500` : photo
  return { backgroundImage: imageReference(address) }
}

/** Puts an address into a style. It may come from a peer, so it must not be able to end the reference. */
export function imageReference(address: string): string {
  return `url("${address.replace(/["\\\n\r\f]/g, (character) => encodeURIComponent(character))}")`
}

const googlePhotoHost = 'googleusercontent.com'

/** Returns the style that shows a member's photo, at a size that suits every tile; undefined without a photo. */
export function photoStyle(photo?: string | null): { backgroundImage: string } | undefined {
  if (!photo) return undefined
  const address = photo.includes(googlePhotoHost) ? `${photo.split('=s', 1)[0]}=s500` : photo
  return { backgroundImage: imageReference(address) }
}

/** Builds a CSS `url()`. The URL may come from a peer, so characters that could end the string are escaped. */
function imageReference(address: string): string {
  return `url("${address.replace(/["\\\n\r\f]/g, (character) => encodeURIComponent(character))}")`
}

// The conference server closes a socket on a message above its limit. Both limits leave room for the envelope.
const bridgeLimitBytes = 4_000_000
const roomLimitBytes = 250_000
/** The longest that a character gets as an XML entity. */
const entity = '&quot;'

const byteLength = (text: string) => new TextEncoder().encode(text).length

export const fitsBridgeChannel = (message: unknown): boolean => byteLength(JSON.stringify(message)) <= bridgeLimitBytes

export const fitsRoomMessage = (text: string): boolean => byteLength(text.replace(/["'&<>]/g, entity)) <= roomLimitBytes

/** The parts of an RTP packet that the bridge looks at. */
export interface RtpPacket {
  ssrc: number
  timestamp: number
  /** A copy of its own, since each receiver gets a number of its own in it. */
  header: Buffer<ArrayBuffer>
  payload: Buffer
}

export function readRtp(packet: Buffer): RtpPacket | undefined {
  const hasExtensions = (packet[0]! & 0x10) !== 0
  let length = 12 + 4 * (packet[0]! & 0x0f)
  if (hasExtensions && packet.length >= length + 4) length += 4 + 4 * packet.readUInt16BE(length + 2)
  if (packet.length < length) return undefined
  return {
    ssrc: packet.readUInt32BE(8),
    timestamp: packet.readUInt32BE(4),
    header: Buffer.from(packet.subarray(0, length)),
    payload: packet.subarray(length),
  }
}

/** A header extension in the one-byte form, which all members use: its first byte, then its content. */
export function extensionOf(header: Buffer, id: number): Buffer | undefined {
  let at = 12 + 4 * (header[0]! & 0x0f)
  if ((header[0]! & 0x10) === 0 || header.readUInt16BE(at) !== 0xbede) return undefined
  for (at += 4; at < header.length;) {
    const end = header[at] === 0 ? at + 1 : at + 2 + (header[at]! & 0x0f) // a zero is padding
    if (header[at]! >> 4 === id) return end <= header.length ? header.subarray(at, end) : undefined
    at = end
  }
  return undefined
}

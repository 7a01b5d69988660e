import { videoFormats } from '../focus/offer.ts'

/** The parts of an RTP packet that the bridge looks at. */
export interface RtpPacket {
  ssrc: number
  /** The sequence number, counted on beyond 16 bits. */
  number: number
  timestamp: number
  header: Buffer<ArrayBuffer>
  payload: Buffer
}

export function readRtp(packet: Buffer, number: number): RtpPacket | undefined {
  const hasExtensions = (packet[0]! & 0x10) !== 0
  let length = 12 + 4 * (packet[0]! & 0x0f)
  if (hasExtensions) length += 4 + (packet.length >= length + 4 ? 4 * packet.readUInt16BE(length + 2) : 0)
  if (packet.length < length) return undefined
  return {
    ssrc: packet.readUInt32BE(8),
    number,
    timestamp: packet.readUInt32BE(4),
    header: Buffer.from(packet.subarray(0, length)),
    payload: packet.subarray(length),
  }
}

export const sizeOf = ({ header, payload }: RtpPacket): number => header.length + payload.length

/** The content of a header extension in the one-byte form, which all members use, if it has the expected length. */
export function extensionOf(header: Buffer, id: number, length: number): Buffer | undefined {
  let at = 12 + 4 * (header[0]! & 0x0f)
  if ((header[0]! & 0x10) === 0 || header.readUInt16BE(at) !== 0xbede) return undefined
  for (at += 4; at < header.length;) {
    const end = header[at] === 0 ? at + 1 : at + 2 + (header[at]! & 0x0f) // a zero is padding
    if (header[at]! >> 4 === id) {
      const content = header.subarray(at + 1, end)
      return content.length === length ? content : undefined
    }
    at = end
  }
  return undefined
}

/** A copy with a header of its own, since each receiver has its own numbers. */
export function renumbered(packet: RtpPacket, number: number): RtpPacket {
  const header = Buffer.from(packet.header)
  header.writeUInt16BE(number & 0xffff, 2)
  return { ...packet, header, number }
}

/** The packet as it is repeated in a stream of repeats: with its own number ahead of the payload. */
export function asRepeat(packet: RtpPacket, ssrc: number, number: number): RtpPacket {
  const format = Object.values(videoFormats).find(({ id }) => id === formatOf(packet))
  const payload = Buffer.concat([packet.header.subarray(2, 4), packet.payload])
  return moved({ ...packet, payload }, ssrc, number, format?.repeatId ?? 0)
}

/** The packet that a repeat holds. Senders also fill that stream with mere padding, to try out their link. */
export function fromRepeat(
  repeat: RtpPacket,
  stream: { ssrc: number; numberOf(shortNumber: number): number },
): RtpPacket | undefined {
  const format = Object.values(videoFormats).find(({ repeatId }) => repeatId === formatOf(repeat))
  if (!format || contentOf(repeat).length <= 2) return undefined
  const number = stream.numberOf(repeat.payload.readUInt16BE(0))
  return moved({ ...repeat, payload: repeat.payload.subarray(2) }, stream.ssrc, number, format.id)
}

/** Whether this is the first packet of a frame that builds on no other. */
export function startsKeyFrame(packet: RtpPacket): boolean {
  const content = contentOf(packet)
  const flags = content[0] ?? 0
  if (formatOf(packet) === videoFormats.VP9.id) return (flags & 0x48) === 0x08 // begins a frame, and isn't predicted
  if (formatOf(packet) !== videoFormats.VP8.id || (flags & 0x17) !== 0x10) return false // the first partition's start
  const frameTag = content[vp8DescriptorLength(content)]
  return frameTag !== undefined && (frameTag & 1) === 0
}

function vp8DescriptorLength([flags = 0, fields = 0, pictureId = 0]: Buffer): number {
  if ((flags & 0x80) === 0) return 1
  const pictureIdLength = fields & 0x80 ? 1 + (pictureId >> 7) : 0
  return 2 + pictureIdLength + (fields & 0x40 ? 1 : 0) + (fields & 0x30 ? 1 : 0)
}

const formatOf = ({ header }: RtpPacket): number => header[1]! & 0x7f

/** The payload without its padding. */
function contentOf({ header, payload }: RtpPacket): Buffer {
  const padding = header[0]! & 0x20 ? (payload.at(-1) ?? 0) : 0
  return payload.subarray(0, Math.max(0, payload.length - padding))
}

function moved(packet: RtpPacket, ssrc: number, number: number, format: number): RtpPacket {
  const copy = renumbered({ ...packet, ssrc }, number)
  copy.header.writeUInt8((copy.header[1]! & 0x80) | format, 1)
  copy.header.writeUInt32BE(ssrc, 8)
  return copy
}

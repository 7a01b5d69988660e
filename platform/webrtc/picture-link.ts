import { exactPictureFormat } from '@orvelle/native/pictures/exact-picture.ts'

/**
 * For each message the engine sends four packets at once, and more only as the other end confirms those. So smaller parts
 * halve the time that a page of text takes over a long way. Much smaller ones would overflow buffers.
 */
const partLength = 12_000
/** Well above the largest picture that members send. */
const maxLength = 1_200_000

/** Of all connections that haven't been closed. */
const links = new Set<PictureLink>()
const linksOfReceived = new WeakMap<MediaStreamTrack, PictureLink>()

/** Called with the time of the picture that the viewer shows, or with 0 when it needs a whole one. */
type ShownListener = (takenAt: number) => void

/**
 * Carries pictures without loss over a direct connection, beside its video. Each end tells which picture of the other it
 * shows. A member whose application doesn't know the channel never does, and is sent none.
 */
export class PictureLink {
  readonly #connection: RTCPeerConnection
  #channel: RTCDataChannel | undefined
  #isWatched = false
  #onShown: ShownListener | undefined
  #onPicture: ((picture: ArrayBuffer) => void) | undefined
  #parts: Uint8Array[] = []

  constructor(connection: RTCPeerConnection) {
    this.#connection = connection
    links.add(this)
  }

  /** The links of the connections over which we send this track now. Only direct ones can be open. */
  static ofSent(track: MediaStreamTrack): PictureLink[] {
    const isSent = ({ sender, direction }: RTCRtpTransceiver) => sender.track === track && direction.startsWith('send')
    return [...links].filter((link) => link.#connection.getTransceivers().some(isSent))
  }

  static ofReceived(track: MediaStreamTrack): PictureLink | undefined {
    return linksOfReceived.get(track)
  }

  get isOpen(): boolean {
    return this.#channel?.readyState === 'open'
  }

  noteReceived(track: MediaStreamTrack): void {
    linksOfReceived.set(track, this)
  }

  /** Call it before the first offer, which must name the channel. */
  offer(): void {
    if (!this.#channel) this.#use(this.#connection.createDataChannel(exactPictureFormat))
  }

  accept(channel: RTCDataChannel): void {
    if (channel.label === exactPictureFormat) this.#use(channel)
  }

  /** Asks the other end for its pictures, beginning with a whole one, until the returned function is called. */
  watch(onPicture: (picture: ArrayBuffer) => void): () => void {
    this.#onPicture = onPicture
    this.tellShown(0)
    return () => {
      if (this.#onPicture === onPicture) this.#onPicture = undefined
    }
  }

  tellShown(takenAt: number): void {
    if (this.isOpen) this.#channel!.send(String(takenAt))
  }

  /** The listener replaces the former one. It is called at once if the other end has asked for pictures before. */
  listen(onShown: ShownListener): void {
    this.#onShown = onShown
    if (this.#isWatched) onShown(0)
  }

  /** Sends the picture in parts. The first byte of each is 1 in the last part. */
  send(picture: Uint8Array): void {
    for (let at = 0; at < picture.length; at += partLength) {
      const content = picture.subarray(at, at + partLength)
      const part = new Uint8Array(1 + content.length)
      part[0] = Number(at + partLength >= picture.length)
      part.set(content, 1)
      this.#channel?.send(part)
    }
  }

  end(): void {
    links.delete(this)
  }

  #use(channel: RTCDataChannel): void {
    this.#channel = channel
    channel.binaryType = 'arraybuffer'
    const ask = () => {
      if (this.#onPicture) this.tellShown(0)
    }
    channel.addEventListener('open', ask)
    ask() // The other end's channel may have opened before we hear of it.
    channel.addEventListener('message', ({ data }: MessageEvent<string | ArrayBuffer>) => {
      if (typeof data !== 'string') return this.#collect(new Uint8Array(data))
      this.#isWatched = true
      this.#onShown?.(Number(data))
    })
  }

  #collect(part: Uint8Array): void {
    this.#parts.push(part.subarray(1))
    if (part[0] !== 1 && this.#parts.reduce((sum, { length }) => sum + length, 0) < maxLength) return
    const picture = new Uint8Array(Buffer.concat(this.#parts.splice(0)))
    this.#onPicture?.(picture.buffer)
  }
}

import { exactPictureFormat } from '@orvelle/native/pictures/exact-picture.ts'

/** Every engine takes messages of this size. */
const partLength = 60_000
/** Well above the largest picture that members send. */
const maxParts = 20

const openLinks = new Set<PictureLink>()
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
  }

  /** The open link to the member to whom we send this track. */
  static ofSent(track: MediaStreamTrack): PictureLink | undefined {
    return [...openLinks].find((link) => link.#connection.getSenders().some((sender) => sender.track === track))
  }

  static ofReceived(track: MediaStreamTrack): PictureLink | undefined {
    return linksOfReceived.get(track)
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
    if (this.#channel?.readyState === 'open') this.#channel.send(String(takenAt))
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

  #use(channel: RTCDataChannel): void {
    this.#channel = channel
    channel.binaryType = 'arraybuffer'
    const onOpen = () => {
      openLinks.add(this)
      if (this.#onPicture) this.tellShown(0)
    }
    // The other end's channel may have opened before we hear of it.
    if (channel.readyState === 'open') onOpen()
    else channel.addEventListener('open', onOpen)
    channel.addEventListener('close', () => openLinks.delete(this))
    channel.addEventListener('message', ({ data }: MessageEvent<string | ArrayBuffer>) => {
      if (typeof data !== 'string') return this.#collect(new Uint8Array(data))
      this.#isWatched = true
      this.#onShown?.(Number(data))
    })
  }

  #collect(part: Uint8Array): void {
    this.#parts.push(part.subarray(1))
    if (part[0] !== 1 && this.#parts.length < maxParts) return
    const picture = new Uint8Array(Buffer.concat(this.#parts.splice(0)))
    this.#onPicture?.(picture.buffer)
  }
}

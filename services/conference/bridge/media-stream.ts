import type { Media } from '../focus/sources.ts'
import { pictureLoss } from './rtcp.ts'
import type { Endpoint } from './endpoint.ts'

const pictureIntervalMs = 300

/** One RTP stream that a member sends. */
export class MediaStream {
  readonly ssrc: number
  readonly media: Media
  readonly owner: Endpoint
  /** The camera or window that it shows, by the name under which receivers ask for it. */
  readonly source: string
  /** The stream whose lost packets this one repeats. */
  readonly repeated: number | undefined
  #isPictureWanted = false
  #askedAt = -Infinity

  constructor(stream: Pick<MediaStream, 'ssrc' | 'media' | 'owner' | 'source' | 'repeated'>) {
    this.ssrc = stream.ssrc
    this.media = stream.media
    this.owner = stream.owner
    this.source = stream.source
    this.repeated = stream.repeated
  }

  get clockRate(): number {
    return this.media === 'audio' ? 48000 : 90000
  }

  /** Someone needs a whole new picture. It is large, so one must do for all who ask within a short time. */
  wantPicture(now: number): void {
    this.#isPictureWanted = true
    this.askForPicture(now)
  }

  askForPicture(now: number): void {
    if (!this.#isPictureWanted || now - this.#askedAt < pictureIntervalMs) return
    this.#isPictureWanted = false
    this.#askedAt = now
    this.owner.link?.sendRtcp(pictureLoss(this.ssrc))
  }
}

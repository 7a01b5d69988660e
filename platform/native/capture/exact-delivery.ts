import { setTimeout as sleep } from 'node:timers/promises'
import type { PixelPicture } from '../pictures/exact-picture.ts'
import { PicturePacker } from './picture-packer.ts'

/** The viewer draws one while the next is on its way. */
const maxOnTheWay = 2
/** The video of a page of text takes about as long. */
const patienceMs = 150
/** On a slow link the video has a first impression of the picture much sooner. */
const lateMs = 500
/** So long must a picture stay the same before the video gives way again. */
const restMs = 200

/**
 * Decides which pictures the viewer gets without loss. That is every one while they are small and the viewer keeps up.
 * Otherwise the video goes on until the picture rests.
 */
export class ExactDelivery {
  /** Undefined without a viewer who takes such pictures. */
  #packer: PicturePacker | undefined
  #keepsUp = true
  #offered: PixelPicture | undefined
  #offeredAt = 0
  /** The pictures that the viewer doesn't show yet, the oldest first. */
  #onTheWay: { takenAt: number; sentAt: number }[] = []
  #onShown = () => {}

  /** The viewer shows the picture that was taken then. It is 0 if it needs a whole one, and undefined without a viewer. */
  noteShown(takenAt: number | undefined): void {
    this.#onTheWay = takenAt ? this.#onTheWay.filter((picture) => picture.takenAt > takenAt) : []
    this.#onShown()
    if (takenAt) return
    this.#packer = takenAt === 0 ? new PicturePacker() : undefined
    this.#keepsUp = true
  }

  /** Whether the viewer has got this picture, or will as soon as it arrives. */
  brings(picture: PixelPicture | undefined): boolean {
    return this.#packer !== undefined && this.#keepsUp && this.#offered === picture
  }

  /** Waits until the viewer can take the next picture, but not for one that is too slow. */
  async room(): Promise<void> {
    if (!this.#keepsUp || this.#onTheWay.length < maxOnTheWay) return
    const shown = new Promise<void>((resolve) => (this.#onShown = resolve))
    await Promise.race([shown, sleep(patienceMs)])
  }

  /** Returns what the viewer is to be sent. It gets the same picture again only if it is to prove that it is still there. */
  pack(picture: PixelPicture, mustProve = false): Uint8Array<ArrayBuffer> | undefined {
    if (!this.#packer || (this.brings(picture) && !mustProve)) return undefined
    const now = performance.now()
    if (this.#offered !== picture) this.#offeredAt = now
    this.#offered = picture
    if (!this.#keepsUp && now < this.#offeredAt + restMs) return undefined
    const [oldest] = this.#onTheWay
    const isBehind = this.#onTheWay.length === maxOnTheWay || (oldest && now > oldest.sentAt + lateMs)
    const packed = isBehind ? undefined : this.#packer.pack(picture)
    this.#keepsUp = packed !== undefined
    if (packed) this.#onTheWay.push({ takenAt: picture.takenAt, sentAt: now })
    return packed
  }
}

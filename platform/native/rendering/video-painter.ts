import { PictureWorker } from '../pictures/picture-worker.ts'
import type { VideoFrame } from '../pictures/video-frame.ts'
import type { VideoPart } from './video-part.ts'

/** What the worker is told. */
export type PaintOrder =
  { name: 'show'; parts: readonly VideoPart[] } | { name: 'paint'; frame: VideoFrame } | { name: 'end' }

/** After each frame, the native ids of our windows that show it. */
export type PaintAnswer = number[]

/** Draws the windows in a member's video into windows of ours. */
export class VideoPainter {
  readonly #worker: PictureWorker<PaintOrder, PaintAnswer>
  #isBusy = false
  #next: VideoFrame | undefined

  constructor(displayName: string, onPainted: (hosts: PaintAnswer) => void) {
    this.#worker = new PictureWorker(
      new URL('./video-painter-worker.ts', import.meta.url),
      displayName,
      (hosts: PaintAnswer) => {
        this.#isBusy = false
        const frame = this.#next
        this.#next = undefined
        if (frame) this.paint(frame)
        onPainted(hosts)
      },
    )
  }

  show(parts: readonly VideoPart[]): void {
    this.#worker.tell({ name: 'show', parts })
  }

  /** Takes the frame's memory away. Of the frames that come while one is drawn, only the last is drawn too. */
  paint(frame: VideoFrame): void {
    if (this.#isBusy) {
      this.#next = frame
      return
    }
    this.#isBusy = true
    this.#worker.tell({ name: 'paint', frame }, frame.data.buffer)
  }

  /** Resolves when nothing is left of it on the desktop. */
  end(): Promise<void> {
    return this.#worker.end()
  }
}

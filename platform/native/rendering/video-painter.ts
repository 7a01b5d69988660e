import { PictureWorker } from '../pictures/picture-worker.ts'
import type { VideoFrame } from '../pictures/video-frame.ts'
import type { VideoPart } from './video-part.ts'

/** Messages to the worker. */
export type PaintMessage =
  { name: 'show'; parts: readonly VideoPart[] } | { name: 'paint'; frame: VideoFrame } | { name: 'end' }

/** Sent after each frame: the native ids of the windows that show it. */
export type PaintAnswer = number[]

/** Draws each window of a member's video into a local window. */
export class VideoPainter {
  readonly #worker: PictureWorker<PaintMessage, PaintAnswer>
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
    this.#worker.post({ name: 'show', parts })
  }

  /** Takes ownership of the frame's memory. Of the frames that arrive during a draw, only the newest is kept. */
  paint(frame: VideoFrame): void {
    if (this.#isBusy) {
      this.#next = frame
      return
    }
    this.#isBusy = true
    this.#worker.post({ name: 'paint', frame }, frame.data.buffer)
  }

  /** Resolves when the worker has released its X resources. */
  end(): Promise<void> {
    return this.#worker.end()
  }
}

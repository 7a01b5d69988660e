import { PictureWorker } from '../pictures/picture-worker.ts'
import type { VideoFrame } from '../pictures/video-frame.ts'
import type { CaptureRequest } from './capture-request.ts'

export interface CaptureStart {
  displayName: string
  request: CaptureRequest
  /** Limits the frame rate of the video: large pictures are sent less often than small ones. */
  pixelsPerSecond: number
}

/** Messages to the worker. */
export type CaptureMessage =
  | { name: 'show'; request: CaptureRequest }
  | { name: 'take back'; frame: VideoFrame }
  | { name: 'note shown'; takenAt: number | undefined }
  | { name: 'end' }

/** Messages from the worker. */
export type CaptureAnswer = { frame: VideoFrame; isExact: boolean } | { exactPicture: Uint8Array<ArrayBuffer> }

export interface CaptureEvents {
  /** The frame is valid only during the call. With `isExact` the viewer also gets it without loss. */
  onFrame(frame: VideoFrame, isExact: boolean): void
  /** A picture without loss, for the viewer that `noteShown` speaks of. */
  onExactPicture?(picture: Uint8Array): void
}

/** Turns windows or a display into video frames. */
export class DesktopCapture {
  readonly #worker: PictureWorker<CaptureMessage, CaptureAnswer>

  constructor(start: CaptureStart, { onFrame, onExactPicture }: CaptureEvents) {
    this.#worker = new PictureWorker(new URL('./desktop-capture-worker.ts', import.meta.url), start, (answer) => {
      if ('exactPicture' in answer) return onExactPicture?.(answer.exactPicture)
      const { frame, isExact } = answer
      onFrame(frame, isExact)
      this.#worker.post({ name: 'take back', frame }, frame.data.buffer)
    })
  }

  show(request: CaptureRequest): void {
    this.#worker.post({ name: 'show', request })
  }

  /** The viewer shows the picture that was taken then. It is 0 if it needs a whole one, and undefined without a viewer. */
  noteShown(takenAt: number | undefined): void {
    this.#worker.post({ name: 'note shown', takenAt })
  }

  /** Resolves when the worker has released its X resources. */
  end(): Promise<void> {
    return this.#worker.end()
  }
}

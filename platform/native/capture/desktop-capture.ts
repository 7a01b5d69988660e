import { PictureWorker } from '../pictures/picture-worker.ts'
import type { VideoFrame } from '../pictures/video-frame.ts'
import type { CaptureRequest } from './capture-request.ts'

export interface CaptureStart {
  displayName: string
  request: CaptureRequest
  /** Limits the frame rate: large pictures are sent less often than small ones. */
  pixelsPerSecond: number
}

/** Messages to the worker. */
export type CaptureMessage =
  { name: 'show'; request: CaptureRequest } | { name: 'take back'; frame: VideoFrame } | { name: 'end' }

/** Turns windows or a display into video frames. */
export class DesktopCapture {
  readonly #worker: PictureWorker<CaptureMessage, VideoFrame>

  /** The frame passed to `onFrame` is valid only during the call. */
  constructor(start: CaptureStart, onFrame: (frame: VideoFrame) => void) {
    this.#worker = new PictureWorker(new URL('./desktop-capture-worker.ts', import.meta.url), start, (frame) => {
      onFrame(frame)
      this.#worker.post({ name: 'take back', frame }, frame.data.buffer)
    })
  }

  show(request: CaptureRequest): void {
    this.#worker.post({ name: 'show', request })
  }

  /** Resolves when the worker has released its X resources. */
  end(): Promise<void> {
    return this.#worker.end()
  }
}

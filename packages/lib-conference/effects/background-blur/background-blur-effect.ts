import type { LocalTrack, TrackEffect } from '../../library/conference-library.ts'
import { BlurCompositor } from './blur-compositor.ts'
import { nextDisplayFrame } from './next-display-frame.ts'
import { SegmentationModel } from './segmentation-model.ts'

/** The mask of one picture also serves those that follow. */
const framesPerMask = 5

/** Sends a camera's picture through a canvas that blurs what is behind the person. */
export class BackgroundBlurEffect implements TrackEffect {
  readonly #canvas: HTMLCanvasElement
  readonly #compositor: BlurCompositor
  readonly #model = new SegmentationModel(({ segmentationMask }) => this.#compositor.setMask(segmentationMask))
  readonly #video = Object.assign(document.createElement('video'), { autoplay: true, muted: true })
  #input: MediaStream | undefined

  constructor(canvas: HTMLCanvasElement) {
    this.#canvas = canvas
    this.#compositor = new BlurCompositor(canvas)
  }

  isEnabled(track: LocalTrack): boolean {
    return track.isVideoTrack() && track.getVideoType() === 'camera'
  }

  startEffect(stream: MediaStream): MediaStream {
    this.stopEffect()
    const { width = 160, height = 96 } = stream.getVideoTracks()[0]?.getSettings() ?? {}
    Object.assign(this.#canvas, { width, height })
    this.#video.srcObject = stream
    this.#input = stream
    void this.#drawFrames(stream)
    return this.#canvas.captureStream()
  }

  /** Turns the camera off, too. What is sent keeps the last picture. */
  stopEffect(): void {
    for (const track of this.#input?.getVideoTracks() ?? []) track.stop()
    this.#input = undefined
    this.#video.srcObject = null
  }

  /** Every second display frame, until another stream or none takes the place of this one. */
  async #drawFrames(stream: MediaStream): Promise<void> {
    try {
      for (let count = 1; this.#input === stream; count++) {
        await nextDisplayFrame()
        await nextDisplayFrame()
        if (this.#input !== stream || this.#video.videoWidth === 0) continue
        if (count % framesPerMask === 0) await this.#model.requestSegmentation(this.#video)
        if (this.#input === stream) this.#compositor.draw(this.#video)
      }
    } catch (error) {
      console.error('Background blur error', error)
      if (this.#input === stream) this.stopEffect()
    }
  }
}

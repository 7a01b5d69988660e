import type { LocalTrack, TrackEffect } from '../../library/conference-library.ts'
import { BlurCompositor } from './blur-compositor.ts'
import { nextDisplayFrame } from './next-display-frame.ts'
import { SegmentationModel } from './segmentation-model.ts'

/** The mask of one picture also serves those that follow. */
const framesPerMask = 5

/** Without a graphics card, larger pictures would hold up the whole window. */
const softwareSize = { width: 640, height: 360 }

/** Sends a camera's picture through a canvas that blurs what is behind the person. */
export class BackgroundBlurEffect implements TrackEffect {
  readonly #canvas: HTMLCanvasElement
  readonly #compositor: BlurCompositor
  readonly #model = new SegmentationModel((mask) => this.#compositor.setMask(mask))
  readonly #video = Object.assign(document.createElement('video'), { muted: true })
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
    const [camera] = stream.getVideoTracks()
    if (isDrawnBySoftware(this.#canvas)) camera?.applyConstraints(softwareSize).catch(console.warn)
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

  /** An effect that has ended can't be started again. */
  end(): void {
    this.stopEffect()
    this.#model.end()
  }

  /** Every second display frame, until another stream or none takes the place of this one. */
  async #drawFrames(stream: MediaStream): Promise<void> {
    try {
      await this.#video.play()
      for (let count = 1; this.#input === stream; count++) {
        await nextDisplayFrame()
        await nextDisplayFrame()
        if (this.#input !== stream || this.#video.videoWidth === 0) continue
        if (count % framesPerMask === 0) void this.#model.requestSegmentation(this.#video)
        this.#draw()
      }
    } catch (error) {
      if (this.#input !== stream) return // It was stopped before it played.
      console.error('Background blur error', error)
      this.stopEffect()
    }
  }

  #draw(): void {
    const { videoWidth: width, videoHeight: height } = this.#video
    if (this.#canvas.width !== width || this.#canvas.height !== height) Object.assign(this.#canvas, { width, height })
    this.#compositor.draw(this.#video)
  }
}

function isDrawnBySoftware(canvas: HTMLCanvasElement): boolean {
  const gl = canvas.getContext('webgl2')!
  const details = gl.getExtension('WEBGL_debug_renderer_info')
  return details !== null && /SwiftShader|llvmpipe/.test(gl.getParameter(details.UNMASKED_RENDERER_WEBGL))
}

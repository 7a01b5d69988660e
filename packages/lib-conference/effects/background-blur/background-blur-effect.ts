import type { LocalTrack, TrackEffect } from '../../library/conference-library.ts'
import { BlurCompositor } from './blur-compositor.ts'
import { nextDisplayFrame } from './next-display-frame.ts'
import { SegmentationModel } from './segmentation-model.ts'

/** One frame's mask is reused for the frames that follow. */
const framesPerMask = 5

/** Without a GPU, larger frames would block the whole window. */
const softwareSize = { width: 640, height: 360 }

/** Routes the camera's video through a canvas that blurs the background behind the person. */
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

  /** Also turns the camera off. The outgoing stream keeps its last frame. */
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

  /** Draws on every second animation frame until the stream is replaced or stopped. */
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
      if (this.#input !== stream) return // The effect was stopped before the video played.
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

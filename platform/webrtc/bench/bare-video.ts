import wrtc from '@roamhq/wrtc'

const size = { width: 1280, height: 720 }
const boxSize = 64
const [dark, light] = [16, 235]

/** A synthetic video that measures the cost of transport without capture. The box in its corner is the test signal. */
export class BareVideo {
  readonly stream: MediaStream
  readonly #source = new wrtc.nonstandard.RTCVideoSource({ isScreencast: false })
  readonly #picture = new Uint8Array(size.width * size.height * 1.5).fill(128)
  readonly #timer: NodeJS.Timeout
  #sink: wrtc.nonstandard.RTCVideoSink | undefined
  #isSentLight = false
  #isSeenLight = false
  #left = 0
  frameCount = 0

  constructor() {
    this.stream = new wrtc.MediaStream([this.#source.createTrack()])
    this.#timer = setInterval(() => {
      this.#drawBox(this.#left, 300, dark)
      this.#left = (this.#left + 12) % 1000
      this.#drawBox(this.#left, 300, light)
      this.#drawBox(0, 0, this.#isSentLight ? light : dark)
      this.#source.onFrame({ ...size, data: this.#picture })
    }, 1000 / 30)
  }

  receive(track: MediaStreamTrack): void {
    this.#sink = new wrtc.nonstandard.RTCVideoSink(track)
    this.#sink.onframe = ({ frame }: { frame: { width: number; data: Uint8Array } }) => {
      this.frameCount++
      this.#isSeenLight = frame.data[(boxSize / 2) * frame.width + boxSize / 2]! > 128
    }
  }

  signal(isLight: boolean): void {
    this.#isSentLight = isLight
  }

  async showsLight(): Promise<boolean> {
    return this.#isSeenLight
  }

  end(): void {
    clearInterval(this.#timer)
    this.#sink?.stop()
  }

  #drawBox(left: number, top: number, brightness: number): void {
    for (let y = top; y < top + boxSize; y++) {
      this.#picture.fill(brightness, y * size.width + left, y * size.width + left + boxSize)
    }
  }
}

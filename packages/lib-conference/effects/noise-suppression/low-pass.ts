/** The anti-aliasing filter for resampling by a factor of three, in either direction. */
export class LowPass {
  readonly #frameSize: number
  readonly #recent: Float32Array

  constructor(frameSize: number) {
    this.#frameSize = frameSize
    this.#recent = new Float32Array(frameSize + taps.length - 1)
  }

  /** Filters in place. Frames must be consecutive. */
  apply(frame: Float32Array): void {
    this.#recent.copyWithin(0, this.#frameSize)
    this.#recent.set(frame, taps.length - 1)
    for (let n = 0; n < this.#frameSize; n++) {
      let sum = 0
      for (let tap = 0; tap < taps.length; tap++) sum += taps[tap]! * this.#recent[n + tap]!
      frame[n] = sum
    }
  }
}

/** A Hann-windowed sinc, normalised to unity gain at DC. */
const taps = Float64Array.from({ length: 63 }, (_, index) => {
  const distance = index - 31
  const sinc = distance === 0 ? 1 : Math.sin((Math.PI * distance) / 3) / ((Math.PI * distance) / 3)
  return (sinc * (1 + Math.cos((Math.PI * distance) / 32))) / 2
})
const sum = taps.reduce((total, tap) => total + tap)
taps.forEach((tap, index) => (taps[index] = tap / sum))

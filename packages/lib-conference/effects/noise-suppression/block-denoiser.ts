/** The denoiser's per-second averages since the last report. */
export interface NoiseSuppressionMetrics {
  avg_samples_processed: number
  avg_input_signal: number
  avg_output_signal: number
  avg_signal_enhancement: number
  avg_signal_suppression: number
  passthrough: boolean
}

export type Denoise = (input: Float32Array, output: Float32Array) => void

export const blockSize = 512
const slowestBlockMs = 10
const metricsIntervalMs = 5000

/**
 * Buffers the signal into blocks for a denoiser, which adds a few milliseconds of latency. A denoiser that fails or is
 * too slow for live audio is dropped permanently, and the signal then passes through unchanged.
 */
export class BlockDenoiser {
  readonly #postMetrics: (metrics: NoiseSuppressionMetrics) => void
  readonly #input = new Float32Array(blockSize)
  readonly #output = new Float32Array(blockSize)
  #denoise: Denoise | undefined
  #collected = 0
  /** The number of denoised samples that have not been output yet. */
  #pending = 0
  #lastMetricsTime = Date.now()
  #sums = noSums()

  constructor(denoise: Denoise, postMetrics: (metrics: NoiseSuppressionMetrics) => void) {
    this.#denoise = denoise
    this.#postMetrics = postMetrics
  }

  /** The block size must be a multiple of the length of `input` and `output`. */
  process(input: Float32Array, output: Float32Array): void {
    if (!this.#denoise) {
      output.set(input)
      return
    }
    if (Date.now() - this.#lastMetricsTime > metricsIntervalMs) {
      this.#report()
      this.#lastMetricsTime = Date.now()
      this.#sums = noSums()
    }
    this.#input.set(input, this.#collected)
    this.#collected += input.length
    if (this.#collected === blockSize) this.#denoiseBlock(this.#denoise)
    if (this.#pending === 0) return // The output is silent already.
    const given = blockSize - this.#pending
    output.set(this.#output.subarray(given, given + output.length))
    this.#pending -= output.length
  }

  #denoiseBlock(denoise: Denoise): void {
    const start = Date.now()
    let problem: unknown
    try {
      denoise(this.#input, this.#output)
    } catch (error) {
      problem = error
    }
    const duration = Date.now() - start
    this.#collected = 0
    this.#pending = blockSize
    this.#count()
    if (duration <= slowestBlockMs && problem === undefined) return
    console.warn('DTLN denoising too slow, switching to passthrough', { duration, problem })
    this.#denoise = undefined
    this.#report()
  }

  #count(): void {
    const before = loudness(this.#input)
    const after = loudness(this.#output)
    this.#sums.samples += blockSize
    this.#sums.input += before
    this.#sums.output += after
    if (after >= before) this.#sums.enhancement += after - before
    else this.#sums.suppression += before - after
  }

  #report(): void {
    const perSecond = (sum: number) => (sum * 1000) / metricsIntervalMs
    this.#postMetrics({
      avg_samples_processed: perSecond(this.#sums.samples),
      avg_input_signal: perSecond(this.#sums.input),
      avg_output_signal: perSecond(this.#sums.output),
      avg_signal_enhancement: perSecond(this.#sums.enhancement),
      avg_signal_suppression: perSecond(this.#sums.suppression),
      passthrough: this.#denoise === undefined,
    })
  }
}

const noSums = () => ({ samples: 0, input: 0, output: 0, enhancement: 0, suppression: 0 })

const loudness = (samples: Float32Array) => samples.reduce((sum, sample) => sum + Math.abs(sample), 0)

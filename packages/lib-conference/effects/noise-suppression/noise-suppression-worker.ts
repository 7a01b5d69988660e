import { BlockDenoiser, blockSize } from './block-denoiser.ts'
import { createRnnoise } from './create-rnnoise.ts'

// The global scope of audio worklets.
declare class AudioWorkletProcessor {
  readonly port: MessagePort
}
declare function registerProcessor(
  name: string,
  processor: new (options: { processorOptions: { denoiser: WebAssembly.Module } }) => AudioWorkletProcessor,
): void

class NoiseSuppressionWorker extends AudioWorkletProcessor {
  readonly #blocks: BlockDenoiser
  #hasStarted = false

  constructor({ processorOptions }: { processorOptions: { denoiser: WebAssembly.Module } }) {
    super()
    const denoise = createRnnoise(processorOptions.denoiser)
    // Warm up: the first block includes compilation and must not count as slow.
    denoise(new Float32Array(blockSize), new Float32Array(blockSize))
    this.#blocks = new BlockDenoiser(denoise, (metrics) => this.port.postMessage(metrics))
  }

  /**
   * Returning false ends the processor. The input has no channel after a disconnect, but also none before the
   * microphone's first samples.
   */
  process(inputs: Float32Array[][], outputs: Float32Array[][]): boolean {
    const input = inputs[0]?.[0]
    const output = outputs[0]?.[0]
    if (!input || !output) return !this.#hasStarted
    this.#hasStarted = true
    this.#blocks.process(input, output)
    return true
  }
}

registerProcessor('NoiseSuppressionWorker', NoiseSuppressionWorker)

import type { Denoise } from './block-denoiser.ts'
import { LowPass } from './low-pass.ts'

/** RNNoise takes 10 ms frames at three times our sample rate, scaled to the 16-bit range. */
const frameSize = 480
const ratio = 3
const range = 0x7fff

/** The package's minified names for memory, constructors, `rnnoise_create`, `malloc` and `rnnoise_process_frame`. */
interface Exports {
  c: WebAssembly.Memory
  d(): void
  f(model: 0): number
  g(byteCount: number): number
  j(state: number, output: number, input: number): number
}

/** Denoises a 16 kHz signal with a latency of 10 ms. */
export function createRnnoise(module: WebAssembly.Module): Denoise {
  const copy = (to: number, from: number, count: number) => {
    new Uint8Array(memory.buffer).copyWithin(to, from, from + count)
  }
  const refuseToGrow = () => 0
  const instance = new WebAssembly.Instance(module, { a: { a: refuseToGrow, b: copy } })
  const { c: memory, d: construct, f: create, g: allocate, j: processFrame } = instance.exports as unknown as Exports
  construct()
  const state = create(0)
  const address = allocate(frameSize * Float32Array.BYTES_PER_ELEMENT)
  const frame = new Float32Array(memory.buffer, address, frameSize)
  const [before, after] = [new LowPass(frameSize), new LowPass(frameSize)]

  const collected = new Float32Array(frameSize / ratio)
  const denoised = new Float32Array(frameSize / ratio)
  let index = 0
  return (input, output) => {
    for (let n = 0; n < input.length; n++) {
      collected[index] = input[n]!
      output[n] = denoised[index]!
      if (++index < collected.length) continue
      index = 0
      frame.fill(0)
      for (let i = 0; i < collected.length; i++) frame[i * ratio] = collected[i]! * range * ratio
      before.apply(frame)
      processFrame(state, address, address)
      after.apply(frame)
      for (let i = 0; i < denoised.length; i++) denoised[i] = frame[i * ratio]! / range
    }
  }
}

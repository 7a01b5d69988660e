import denoiserAddress from '@jitsi/rnnoise-wasm/dist/rnnoise.wasm?url&inline'
import { beforeEach, expect, test, vi } from 'vitest'
import { BlockDenoiser, blockSize, type Denoise, type NoiseSuppressionMetrics } from './block-denoiser.ts'
import { createRnnoise } from './create-rnnoise.ts'

const quantum = 128
const metrics: NoiseSuppressionMetrics[] = []

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockReturnValue()
  metrics.length = 0
  return () => vi.useRealTimers()
})

/** Feeds in ones and returns the first output sample of each quantum. */
function process(blocks: BlockDenoiser, quanta: number): number[] {
  return Array.from({ length: quanta }, () => {
    const output = new Float32Array(quantum)
    blocks.process(new Float32Array(quantum).fill(1), output)
    return output[0]!
  })
}

const halvesIn =
  (durationMs: number): Denoise =>
  (input, output) => {
    vi.advanceTimersByTime(durationMs)
    output.set(input.map((sample) => sample / 2))
  }
const fails: Denoise = () => {
  throw new Error('broken')
}

test.each<[string, Denoise, number, boolean]>([
  ['takes 10 ms', halvesIn(10), 0.5, false],
  ['takes 11 ms', halvesIn(11), 1, true],
  ['fails', fails, 1, true],
])('a denoiser that %s', (_what, denoise, later, isDropped) => {
  const blocks = new BlockDenoiser(denoise, (report) => metrics.push(report))
  expect(process(blocks, 3)).toEqual([0, 0, 0])
  expect(process(blocks, 8).slice(1)).toEqual(Array(7).fill(later))
  expect(metrics.map(({ passthrough }) => passthrough)).toEqual(isDropped ? [true] : [])
})

test('per-second metrics are reported every five seconds', () => {
  const blocks = new BlockDenoiser(halvesIn(0), (report) => metrics.push(report))
  process(blocks, 4)
  vi.advanceTimersByTime(5001)
  process(blocks, 4)
  expect(metrics).toEqual([
    {
      avg_samples_processed: blockSize / 5,
      avg_input_signal: blockSize / 5,
      avg_output_signal: blockSize / 10,
      avg_signal_enhancement: 0,
      avg_signal_suppression: blockSize / 10,
      passthrough: false,
    },
  ])
})

test('noise becomes at least ten times quieter', async () => {
  const program = await fetch(denoiserAddress)
  const denoise = createRnnoise(await WebAssembly.compile(await program.arrayBuffer()))
  const loudness = (samples: Float32Array) => samples.reduce((sum, sample) => sum + Math.abs(sample), 0)
  const noise = new Float32Array(blockSize)
  const output = new Float32Array(blockSize)
  let seed = 1
  for (let block = 0; block < 100; block++) {
    for (let n = 0; n < blockSize; n++) noise[n] = ((seed = (seed * 48271) % 0x7fffffff) / 0x7fffffff - 0.5) / 5
    denoise(noise, output)
  }
  expect(loudness(output)).toBeLessThan(loudness(noise) / 10)
})

import type { Results, SelfieSegmentation } from '@mediapipe/selfie_segmentation'
import graph from '@mediapipe/selfie_segmentation/selfie_segmentation.binarypb?url&no-inline'
import script from '@mediapipe/selfie_segmentation/selfie_segmentation.js?url&no-inline'
import model from '@mediapipe/selfie_segmentation/selfie_segmentation_landscape.tflite?url'
import loader from '@mediapipe/selfie_segmentation/selfie_segmentation_solution_simd_wasm_bin.js?url'
import program from '@mediapipe/selfie_segmentation/selfie_segmentation_solution_simd_wasm_bin.wasm?url'

/** What it asks for, among the files of our own pages. */
const files: Record<string, string> = {
  'selfie_segmentation.binarypb': graph,
  'selfie_segmentation_landscape.tflite': model,
  'selfie_segmentation_solution_simd_wasm_bin.js': loader,
  'selfie_segmentation_solution_simd_wasm_bin.wasm': program,
}

/** Tells which pixels of a picture show the person. It is loaded with the first picture. */
export class SegmentationModel {
  readonly #onResults: (results: Results) => void
  #segmentation: Promise<SelfieSegmentation> | undefined

  constructor(onResults: (results: Results) => void) {
    this.#onResults = onResults
  }

  /** Resolves after the listener has got the results. */
  async requestSegmentation(image: HTMLVideoElement): Promise<void> {
    const segmentation = await (this.#segmentation ??= this.#load())
    await segmentation.send({ image })
  }

  async #load(): Promise<SelfieSegmentation> {
    await import(/* @vite-ignore */ script) // It exports nothing but puts its class among the globals.
    const { SelfieSegmentation } = globalThis as unknown as typeof import('@mediapipe/selfie_segmentation')
    const segmentation = new SelfieSegmentation({ locateFile: (name) => files[name] ?? name })
    segmentation.setOptions({ modelSelection: 1 })
    segmentation.onResults(this.#onResults)
    return segmentation
  }
}

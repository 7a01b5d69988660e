import graph from '@mediapipe/selfie_segmentation/selfie_segmentation.binarypb?url&no-inline'
import script from '@mediapipe/selfie_segmentation/selfie_segmentation.js?url&no-inline'
import model from '@mediapipe/selfie_segmentation/selfie_segmentation_landscape.tflite?url'
import loader from '@mediapipe/selfie_segmentation/selfie_segmentation_solution_simd_wasm_bin.js?url'
import program from '@mediapipe/selfie_segmentation/selfie_segmentation_solution_simd_wasm_bin.wasm?url'

/** What the model asks for, among the files of our own pages. */
const files = {
  'selfie_segmentation.js': script,
  'selfie_segmentation.binarypb': graph,
  'selfie_segmentation_landscape.tflite': model,
  'selfie_segmentation_solution_simd_wasm_bin.js': loader,
  'selfie_segmentation_solution_simd_wasm_bin.wasm': program,
}

/** In this size it looks at pictures. */
const size = { resizeWidth: 256, resizeHeight: 144 }

/** Tells which pixels of a picture show the person. It works beside the window, which it would hold up for seconds. */
export class SegmentationModel {
  readonly #worker = new Worker(new URL('./segmentation-worker.ts', import.meta.url))
  #isBusy = false

  constructor(onMask: (mask: TexImageSource) => void) {
    this.#worker.postMessage(Object.fromEntries(Object.entries(files).map(([name, url]) => [name, absolute(url)])))
    this.#worker.addEventListener('message', ({ data }: MessageEvent<ImageBitmap>) => {
      this.#isBusy = false
      onMask(data)
      data.close()
    })
    this.#worker.addEventListener('error', ({ message }) => {
      console.error('Background blur error', message)
      onMask(new ImageData(1, 1)) // Nobody is there: from now on all is blurred.
    })
  }

  /** Does nothing while it looks at another picture. */
  async requestSegmentation(picture: HTMLVideoElement): Promise<void> {
    if (this.#isBusy) return
    this.#isBusy = true
    try {
      const image = await createImageBitmap(picture, size)
      this.#worker.postMessage(image, [image])
    } catch {
      this.#isBusy = false // The camera has been turned off meanwhile.
    }
  }

  end(): void {
    this.#worker.terminate()
  }
}

const absolute = (address: string) => new URL(address, location.href).href

import graph from '@mediapipe/selfie_segmentation/selfie_segmentation.binarypb?url&no-inline'
import script from '@mediapipe/selfie_segmentation/selfie_segmentation.js?url&no-inline'
import model from '@mediapipe/selfie_segmentation/selfie_segmentation_landscape.tflite?url'
import loader from '@mediapipe/selfie_segmentation/selfie_segmentation_solution_simd_wasm_bin.js?url'
import program from '@mediapipe/selfie_segmentation/selfie_segmentation_solution_simd_wasm_bin.wasm?url'

/** Maps the files that the model requests to their URLs in our build. */
const files = {
  'selfie_segmentation.js': script,
  'selfie_segmentation.binarypb': graph,
  'selfie_segmentation_landscape.tflite': model,
  'selfie_segmentation_solution_simd_wasm_bin.js': loader,
  'selfie_segmentation_solution_simd_wasm_bin.wasm': program,
}

/** The model's input size. */
const size = { resizeWidth: 256, resizeHeight: 144 }

/** Finds the pixels of a frame that show the person. It runs in a worker, as it would block the window for seconds. */
export class SegmentationModel {
  readonly #worker = new Worker(new URL('./segmentation-worker.ts', import.meta.url))
  #isBusy = false
  #isFailing = false

  constructor(onMask: (mask: TexImageSource) => void) {
    this.#worker.postMessage(Object.fromEntries(Object.entries(files).map(([name, url]) => [name, absolute(url)])))
    this.#worker.addEventListener('message', ({ data }: MessageEvent<ImageBitmap>) => {
      this.#isBusy = this.#isFailing = false
      onMask(data)
      data.close()
    })
    this.#worker.addEventListener('error', (event) => {
      // A model that can't work at all fails several times a second. The page would log each of these errors.
      event.preventDefault()
      if (!this.#isFailing) console.error('Background blur error', event.message)
      this.#isFailing = true
      this.#isBusy = false
      onMask(new ImageData(1, 1)) // An empty mask: everything is blurred until a frame succeeds.
    })
  }

  /** Does nothing while the previous frame is still being processed. */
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

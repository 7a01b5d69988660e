// A worker of the classic kind, without imports of its own: the model's parts are scripts, too.
declare function importScripts(address: string): void
declare const SelfieSegmentation: typeof import('@mediapipe/selfie_segmentation').SelfieSegmentation

let segmentation: import('@mediapipe/selfie_segmentation').SelfieSegmentation

/** The model was written for pages: this is the little that it needs of one. */
const page = {
  createElement(kind: 'canvas' | 'script') {
    if (kind === 'canvas') return new OffscreenCanvas(1, 1)
    const script = new EventTarget()
    return Object.assign(script, {
      setAttribute: (name: string, value: string) => Object.assign(script, { [name]: value }),
    })
  },
  body: {
    appendChild(script: EventTarget & { src: string }) {
      importScripts(script.src)
      script.dispatchEvent(new Event('load'))
    },
  },
  addEventListener() {},
}
Object.assign(globalThis, { window: globalThis, document: page })

/** First where the model's files are, then pictures; each is answered by its mask. */
addEventListener('message', ({ data }: MessageEvent<Record<string, string> | ImageBitmap>) => {
  if (data instanceof ImageBitmap) {
    segmentation.send({ image: data as unknown as HTMLCanvasElement }).catch(reportError)
    return
  }
  importScripts(data['selfie_segmentation.js']!)
  segmentation = new SelfieSegmentation({ locateFile: (name) => data[name] ?? name })
  segmentation.setOptions({ modelSelection: 1 })
  segmentation.onResults(({ segmentationMask }) => {
    postMessage(segmentationMask, { transfer: [segmentationMask as ImageBitmap] })
  })
})

// A classic worker without imports, because the model loads its parts as classic scripts.
declare function importScripts(address: string): void
declare const SelfieSegmentation: typeof import('@mediapipe/selfie_segmentation').SelfieSegmentation

let segmentation: import('@mediapipe/selfie_segmentation').SelfieSegmentation

/** The model was written for pages; this is the minimal DOM that it needs. */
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

/** The first message has the URLs of the model's files. Later ones are frames, and the reply to each is its mask. */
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

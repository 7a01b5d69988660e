import { expect, test, vi } from 'vitest'
import { SegmentationModel } from './segmentation-model.ts'

test('a frame that fails blurs everything only until the next one succeeds', async () => {
  const worker = Object.assign(new EventTarget(), { postMessage: vi.fn() })
  const [emptyMask, mask] = [{}, { close() {} }]
  vi.stubGlobal('location', { href: 'http://orvelle.localhost/' })
  vi.stubGlobal('createImageBitmap', async () => 'frame')
  for (const [name, made] of Object.entries({ ImageData: emptyMask, Worker: worker })) {
    vi.stubGlobal(name, function () {
      return made
    })
  }
  vi.spyOn(console, 'error').mockReturnValue()

  const masks: unknown[] = []
  const model = new SegmentationModel((next) => masks.push(next))
  await model.requestSegmentation({} as HTMLVideoElement)
  worker.dispatchEvent(new Event('error'))
  expect(masks).toEqual([emptyMask])

  worker.postMessage.mockClear()
  await model.requestSegmentation({} as HTMLVideoElement)
  expect(worker.postMessage).toHaveBeenCalledWith('frame', ['frame'])
  worker.dispatchEvent(new MessageEvent('message', { data: mask }))
  expect(masks.at(-1)).toBe(mask)
})

import { pictures } from '../clients.ts'
import { showErrorBox } from '../desktop-actions.ts'
import { editedSidePx, sizeWithin } from './crop.ts'

/** Asks the user for a file and returns its picture, upright and at the size for editing. */
export async function choosePicture(): Promise<ImageBitmap | undefined> {
  const file = await pictures.choosePicture()
  if (!file) return undefined
  const original = await createImageBitmap(new Blob([file])).catch(() => undefined)
  if (!original) {
    showErrorBox("This file can't be used", 'Please choose a JPEG or PNG picture of at most 50 MB and 50 megapixels.')
    return undefined
  }
  const { width, height } = sizeWithin(editedSidePx, original)
  const scaling = { resizeWidth: width, resizeHeight: height, resizeQuality: 'high' } as const
  return createImageBitmap(original, scaling).finally(() => original.close())
}

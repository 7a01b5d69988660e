import path from 'node:path'
import { nativeImage } from '../images/native-image.ts'

const { width, height, pixels } = nativeImage.createFromPath(path.join(import.meta.dirname, '../app/icon.png')).bitmap

function argbAt(index: number): number {
  const [red = 0, green = 0, blue = 0, alpha = 0] = pixels.subarray(4 * index, 4 * index + 4)
  return (alpha << 24) | (red << 16) | (green << 8) | blue
}

/** The property _NET_WM_ICON, which task bars and window switchers show. Without it they show Chromium's globe. */
export const windowIcon = [width, height, ...Array.from({ length: width * height }, (_, index) => argbAt(index))]

import path from 'node:path'
import { nativeImage, type NativeImage } from '../images/native-image.ts'

const icon = nativeImage.createFromPath(path.join(import.meta.dirname, '../app/icon.png'))
const { width, height } = icon.getSize()

const plainIcon = withOverlay()

/**
 * The property _NET_WM_ICON, which task bars and window switchers show. Without it they show Chromium's globe. The overlay
 * has the icon's size, and covers it where it isn't transparent.
 */
export const windowIcon = (overlay?: NativeImage): number[] => (overlay ? withOverlay(overlay) : plainIcon)

function withOverlay(overlay?: NativeImage): number[] {
  const argbAt = (index: number) => {
    const covering = overlay?.bitmap.pixels[4 * index + 3] ? overlay : icon
    const [red = 0, green = 0, blue = 0, alpha = 0] = covering.bitmap.pixels.subarray(4 * index, 4 * index + 4)
    return (alpha << 24) | (red << 16) | (green << 8) | blue
  }
  return [width, height, ...Array.from({ length: width * height }, (_, index) => argbAt(index))]
}

/** A picture as video codecs take it: a plane of brightness, then two of colour with a quarter of its size each. */
export interface VideoFrame {
  width: number
  height: number
  data: Uint8Array<ArrayBuffer>
}

export function createVideoFrame(width: number, height: number): VideoFrame {
  return { width, height, data: new Uint8Array(width * height + 2 * colourWidth(width) * colourWidth(height)) }
}

/** How many colour samples stand for so many pixels. */
export const colourWidth = (pixels: number) => (pixels + 1) >> 1

import { shareBoxFrame } from '@orvelle/native/windows/own-decorations.ts'
import type { Rectangle, Size } from 'electron'

/** The parts of the share box that are drawn and take clicks; its inside is a hole that shows the desktop. */
export function shareBoxShape({ width, height }: Size, scale: number): Rectangle[] {
  const { edge, titleHeight } = shareBoxFrame(scale)
  const closeWidth = Math.round(40 * scale)
  return [
    { x: 0, y: edge, width: width - closeWidth, height: titleHeight },
    { x: width - closeWidth, y: edge, width: closeWidth, height: titleHeight },
    { x: 0, y: 0, width, height: edge },
    { x: 0, y: height - edge, width, height: edge },
    { x: 0, y: 0, width: edge, height: height - edge },
    { x: width - edge, y: 0, width: edge, height: height - edge },
  ]
}

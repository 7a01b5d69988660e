import { ask, type XDisplay } from '../x11/x-display.ts'

/** The part of the X Render extension that we use. */
export interface Render {
  readonly rgba32: number
  readonly PictOp: { Src: number; Over: number }
  findVisualFormat(visual: number): number
  CreatePicture(
    picture: number,
    drawable: number,
    format: number,
    values?: { subwindowMode: number } | { repeat: number },
  ): void
  SetPictureTransform(picture: number, matrix: number[]): void
  SetPictureFilter(picture: number, filter: 'bilinear'): void
  Composite(
    operation: number,
    ...places: [source: number, mask: number, target: number, ...coordinatesAndSize: number[]]
  ): void
  FreePicture(picture: number): void
}

export const renderOf = ({ client }: XDisplay) => ask<Render>((answer) => client.require('render', answer))

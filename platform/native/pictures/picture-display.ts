import { ask, XDisplay } from '@orvelle/shell/x11/x-display.ts'

/** An X connection with the extensions needed to read, scale and draw pictures. */
export interface PictureDisplay {
  x: XDisplay
  damage: X11Extension
  render: X11Extension
  sharedMemory: X11Extension
}

export async function openPictureDisplay(name: string): Promise<PictureDisplay> {
  const x = await XDisplay.open(name)
  const [damage, render, sharedMemory] = await Promise.all(
    ['damage', 'render', 'shm'].map((extension) => ask<X11Extension>((answer) => x.client.require(extension, answer))),
  )
  return { x, damage: damage!, render: render!, sharedMemory: sharedMemory! }
}

/** Resolves when the X server has processed all earlier requests. */
export async function settled({ client }: XDisplay): Promise<void> {
  await ask((answer) => client.GetInputFocus(answer))
}

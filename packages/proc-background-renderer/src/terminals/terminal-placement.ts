import type { OrvelleDisplay } from '@orvelle/lib-ipc/contracts/types/displays.ts'
import type { Size } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import type { WindowCreationOptions } from '@orvelle/lib-ipc/contracts/types/windows.ts'
import { terminalFrameSize } from '@orvelle/lib-surfaces/terminal-frame.ts'
import { WindowPlacement } from '@orvelle/lib-surfaces/window-placement.ts'

type Display = Pick<OrvelleDisplay, 'workArea' | 'scaleFactor'>

const minSize = { width: 400, height: 300 }
const initialShareOfHeight = 0.9
const initiallyFreeHeight = 120

export function terminalPlacement(display: Display, terminal: Size): WindowPlacement {
  const { scaleFactor, workArea } = display
  return new WindowPlacement(display, {
    aspectRatio: terminal.width / terminal.height,
    frame: terminalFrameSize(scaleFactor),
    minSize: { width: minSize.width * scaleFactor, height: minSize.height * scaleFactor },
    maxInitialSize: {
      width: workArea.width,
      height: workArea.height * initialShareOfHeight - initiallyFreeHeight * scaleFactor,
    },
    position: ({ width, height }) => ({ x: (workArea.width - width) / 2, y: (workArea.height - height) / 2 }),
  })
}

/** The host's terminal follows its window, whereas a guest's window keeps the shape of the terminal. */
export function terminalWindowOptions(display: Display, terminal: Size, isHost: boolean): WindowCreationOptions {
  const placement = terminalPlacement(display, terminal)
  const bounds = placement.getInitialBounds(terminal)
  const { width: minWidth, height: minHeight } = placement.getMinSize()
  const ofRole = isHost ? { nativeWindowControls: true, runsShell: true } : placement.getAspect()
  return { bounds, zoom: display.scaleFactor, minWidth, minHeight, ...ofRole }
}

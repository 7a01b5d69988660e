import type { Size } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import { screen, windows } from '../clients.ts'
import type { PairWindow } from '../viewing/pair-window.ts'
import { terminalPlacement } from './terminal-placement.ts'

/** A smaller difference comes from rounding, and following it would make the window creep. */
const minChangePx = 2

/** Lets a guest's window grow or shrink with the host's terminal, at the scale that the guest has chosen. */
export async function fitGuestWindow(window: PairWindow, from: Size, to: Size): Promise<void> {
  const bounds = await window.readBounds()
  if (!bounds) return
  const display = await screen.getDisplayNearestPoint({ x: bounds.x, y: bounds.y })
  const placement = terminalPlacement(display, to)
  const target = placement.adjustSize(bounds, to.width / from.width)
  const change = Math.max(Math.abs(target.width - bounds.width), Math.abs(target.height - bounds.height))

  const { bwId } = window.ids
  const { width: minWidth, height: minHeight } = placement.getMinSize()
  const { aspectRatio, aspectExemptSize } = placement.getAspect()
  await windows.setBoundsConstraints(bwId, { minWidth, minHeight })
  // A window that grew past the screen's edge would hide the prompt.
  if (change >= minChangePx)
    await window.setBounds({ ...placement.constrainBounds({ ...bounds, ...target }), ...target })
  await windows.setAspectRatio(bwId, aspectRatio, aspectExemptSize)
}

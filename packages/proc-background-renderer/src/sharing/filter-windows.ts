import { descendsFrom } from '@orvelle/lib-base/descends-from.ts'
import { SurfaceType, type WindowData, WindowSubrole } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'
import { POPUP_WINDOW_LEVEL } from '@orvelle/lib-ipc/helpers/app-constants.ts'
import type { FilteredWindows } from '@orvelle/lib-surfaces/filtered-windows.ts'
import { overlapFraction, toRect } from '@orvelle/lib-surfaces/rectangles.ts'

/** Sorts the windows into those that can be shared, those that are, and those that are captured along with them. */
export function filterWindows(windows: readonly WindowData[], selection: ReadonlySet<number>): FilteredWindows {
  const shareableWindows = windows
    .filter((window) => !isPopup(window) && !window.parent && (isStandard(window) || selection.has(window.id)))
    .sort((a, b) => b.order - a.order)
  const sharedWindows = shareableWindows.filter(({ id }) => selection.has(id))
  const captured = sharedWindows.filter((window) => !isTerminal(window))
  const implicitlyCapturedWindows = windows.filter(
    (window) => !sharedWindows.includes(window) && captured.some((shared) => isCapturedWith(window, shared, windows)),
  )
  return { shareableWindows, sharedWindows, implicitlyCapturedWindows }
}

/** Whether the picture of the shared window shows the other one too. */
export const isCapturedWith = (window: WindowData, shared: WindowData, windows: readonly WindowData[]) =>
  isExtraOf(window, shared) || descendsFrom(window, shared.id, windows)

/** A shared terminal travels as text, so its window is never captured. */
export const isTerminal = ({ surfaceType }: WindowData) => surfaceType === SurfaceType.TERMINAL

const isPopup = ({ level }: WindowData) => level === POPUP_WINDOW_LEVEL

const isStandard = ({ subrole, fullscreen }: WindowData) =>
  subrole === WindowSubrole.STANDARD_WINDOW || (subrole === WindowSubrole.UNKNOWN_WINDOW && fullscreen)

/** A menu, tool window or the like of the same program. Windows of unknown processes have nothing in common. */
function isExtraOf(window: WindowData, shared: WindowData): boolean {
  if (window.pid === 0 || window.pid !== shared.pid) return false
  if (isPopup(window) && window.visible && overlapFraction(toRect(window), toRect(shared)) > 0) return true
  return !window.fullscreen && !window.mainWindow
}

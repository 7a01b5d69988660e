import { descendsFrom } from '@orvelle/lib-base/descends-from.ts'
import type { Bounds } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import {
  type SurfaceMenu,
  SurfaceType,
  type WindowData,
  WindowSubrole,
} from '@orvelle/lib-ipc/contracts/types/surfaces.ts'
import { POPUP_WINDOW_LEVEL } from '@orvelle/lib-ipc/helpers/app-constants.ts'
import type { FilteredWindows } from '@orvelle/lib-surfaces/filtered-windows.ts'
import { normalizePoint } from '@orvelle/lib-surfaces/points.ts'
import { overlapFraction, pictureOf, rectContainsRect, toRect } from '@orvelle/lib-surfaces/rectangles.ts'
import { minBy } from 'es-toolkit'

/** Sorts the windows into those that can be shared, those that are, and those that are captured along with them. */
export function filterWindows(listed: readonly WindowData[], selection: ReadonlySet<number>): FilteredWindows {
  const windows = listed.map((window) => (selection.has(window.id) ? withMenus(window, listed) : window))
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

/** Adds the menus that reach beyond the window's picture, and those in front of them. */
function withMenus(window: WindowData, windows: readonly WindowData[]): WindowData {
  if (!window.visible || window.mainShareBox || isTerminal(window)) return window
  const picture = pictureOf(window)
  const open = windows
    .filter((menu) => isPopup(menu) && menu.visible && isMenuOf(menu, window, windows))
    .sort((a, b) => b.order - a.order)
  const first = open.findIndex((menu) => !rectContainsRect(picture, toRect(menu)))
  return first < 0 ? window : { ...window, menus: open.slice(first).map((menu) => placeIn(picture, menu)) }
}

/** A menu that doesn't name its window belongs to the frontmost one of its program. */
function isMenuOf(menu: WindowData, window: WindowData, windows: readonly WindowData[]): boolean {
  const ofProgram = windows.filter(
    (other) => other.pid === menu.pid && other.pid > 0 && other.visible && !isPopup(other),
  )
  const owner = windows.find(({ id }) => id === menu.parent) ?? minBy(ofProgram, ({ order }) => order)
  return owner !== undefined && (owner === window || descendsFrom(owner, window.id, windows))
}

function placeIn(picture: Bounds, { id, x, y, w, h }: WindowData): SurfaceMenu {
  const corner = { x: x - picture.x, y: y - picture.y }
  return { id, ...normalizePoint(corner, picture), width: w / picture.width, height: h / picture.height }
}

const isPopup = ({ level }: WindowData) => level === POPUP_WINDOW_LEVEL

const isStandard = ({ subrole, fullscreen }: WindowData) =>
  subrole === WindowSubrole.STANDARD_WINDOW || (subrole === WindowSubrole.UNKNOWN_WINDOW && fullscreen)

/** A menu, tool window or the like of the same program. Windows of unknown processes have nothing in common. */
function isExtraOf(window: WindowData, shared: WindowData): boolean {
  if (window.pid === 0 || window.pid !== shared.pid) return false
  if (isPopup(window) && window.visible && overlapFraction(toRect(window), toRect(shared)) > 0) return true
  return !window.fullscreen && !window.mainWindow
}

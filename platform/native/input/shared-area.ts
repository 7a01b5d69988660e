import { overlapOf } from '@orvelle/shell/screen/overlap-of.ts'
import type { Rectangle } from 'electron'

/** A part of the screen that is shared with whatever is seen there. */
export interface SharedArea {
  kind: 'region' | 'display'
  bounds: Rectangle
}

/** A window as a member sees it there. */
export interface WindowInArea {
  /** Without the shadow. */
  bounds: Rectangle
  /** Orvelle's own windows have the buttons for microphone, camera and sharing. */
  isOurs: boolean
  /** Whether other windows leave something of it to be seen. */
  isSeen: boolean
  /** Whether the member has clicked or typed there. */
  isChosen: boolean
}

/** Whether the window takes a member's clicks. */
export function takesClicks(kind: SharedArea['kind'], isOurs: boolean): boolean {
  return kind === 'display' || !isOurs
}

/**
 * Whether the window takes a member's keys, pastes and copies. If only a strip of it reaches into the area, the user is
 * most likely working there on their own.
 */
export function takesKeys(area: SharedArea, window: WindowInArea): boolean {
  if (!takesClicks(area.kind, window.isOurs) || !window.isSeen) return false
  const inside = sizeOf(overlapOf(window.bounds, area.bounds))
  return window.isChosen ? inside > 0 : inside >= sizeOf(window.bounds) / 2
}

const sizeOf = ({ width, height }: Rectangle) => width * height

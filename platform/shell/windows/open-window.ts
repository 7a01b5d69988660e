import type { PageTarget, WindowRequest } from '../engine/engine.ts'
import { runtime } from '../engine/runtime.ts'
import { nextWindow } from './next-window.ts'

export interface OpenedWindow {
  /** On the desktop, where it hasn't appeared yet. */
  id: Promise<number>
  target: Promise<PageTarget>
}

let lastOpening: Promise<unknown> = Promise.resolve()

/** Opens windows one after the other, since only the order tells which page and which X window belong together. */
export function openWindow(request: WindowRequest): OpenedWindow {
  const { engine, x } = runtime()
  const turn = lastOpening
  const id = turn.then(() => nextWindow(x, /^crx_/))
  const target = turn.then(() => engine.openWindow(request))
  // A window that can't be opened never gets an id.
  lastOpening = target.then(() => id).catch(() => {})
  return { id, target }
}

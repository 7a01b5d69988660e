import type { PageTarget, WindowRequest } from '../engine/engine.ts'
import { runtime } from '../engine/runtime.ts'
import type { XDisplay } from '../x11/x-display.ts'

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
  const id = turn.then(() => nextWindow(x, request.isTransparent ? 'app' : 'pop-up'))
  const target = turn.then(() => engine.openWindow(request))
  // A window that can't be opened never gets an id.
  lastOpening = target.then(() => id).catch(() => {})
  return { id, target }
}

/** The next window that the engine puts on the desktop for us. It is invisible from its first moment on. */
function nextWindow(x: XDisplay, role: 'pop-up' | 'app'): Promise<number> {
  const { PropertyChange, SubstructureNotify } = x.client.eventMask
  return new Promise((resolve) => {
    let isFound = false
    const endSearch = x.watch(x.root, SubstructureNotify!, ({ name, overrideRedirect, wid: window }) => {
      if (name !== 'CreateNotify' || overrideRedirect) return
      const check = async () => {
        const found = (await x.property(window, 'WM_WINDOW_ROLE')).toString()
        if (found !== role || isFound) return
        isFound = true
        x.setNumbers(window, '_NET_WM_WINDOW_OPACITY', 'CARDINAL', [0])
        endWatch()
        endSearch()
        resolve(window)
      }
      const endWatch = x.watch(window, PropertyChange!, () => void check())
      void check()
    })
  })
}

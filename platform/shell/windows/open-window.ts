import type { Target, WindowRequest } from '../engine/engine.ts'
import { runtime } from '../engine/runtime.ts'
import type { XDisplay } from '../x11/x-display.ts'

export interface OpenedWindow {
  target: Target
  /** On the desktop. */
  id: number
}

let lastOpening: Promise<unknown> = Promise.resolve()

/** Opens windows one after the other, since only the order tells which page and which X window belong together. */
export function openWindow(request: WindowRequest): Promise<OpenedWindow> {
  const opening = lastOpening.then(async () => {
    const { engine, x } = runtime()
    const window = nextWindow(x, request.isTransparent ? 'app' : 'pop-up')
    const target = await engine.openWindow(request)
    return { target, id: await window }
  })
  lastOpening = opening.catch(() => {})
  return opening
}

/** The next window that the engine puts on the desktop for us. It is invisible from its first moment on. */
function nextWindow(x: XDisplay, role: 'pop-up' | 'app'): Promise<number> {
  const { PropertyChange, SubstructureNotify } = x.client.eventMask
  return new Promise((resolve) => {
    const endSearch = x.watch(x.root, SubstructureNotify!, ({ name, overrideRedirect, wid: window }) => {
      if (name !== 'CreateNotify' || overrideRedirect) return
      const check = async () => {
        if ((await x.property(window, 'WM_WINDOW_ROLE')).toString() !== role) return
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

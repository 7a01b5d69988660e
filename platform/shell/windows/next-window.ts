import type { XDisplay } from '../x11/x-display.ts'

/** The next window of a class that the engine puts on the desktop. It is invisible from its first moment on. */
export function nextWindow(x: XDisplay, windowClass: RegExp): Promise<number> {
  const { PropertyChange, SubstructureNotify } = x.client.eventMask
  return new Promise((resolve) => {
    let isFound = false
    const endSearch = x.watch(x.root, SubstructureNotify!, ({ name, overrideRedirect, wid: window }) => {
      if (name !== 'CreateNotify' || overrideRedirect) return
      const check = async () => {
        const found = (await x.property(window, 'WM_CLASS')).toString()
        if (isFound || !windowClass.test(found)) return
        isFound = true
        x.setNumbers(window, '_NET_WM_WINDOW_OPACITY', 'CARDINAL', [0])
        endWatch()
        endSearch()
        resolve(window)
      }
      // The engine names the class of a window after making it.
      const endWatch = x.watch(window, PropertyChange!, () => void check())
      void check()
    })
  })
}

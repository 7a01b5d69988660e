import type { PageIpc } from './connect-page.ts'

/** When the user or the page closes the window, the page stays until the main process has asked everybody. */
export function holdClosing(ipc: PageIpc): void {
  window.close = () => ipc.send('shell:close')
  let isNavigating = false
  addEventListener('shell:navigate', () => (isNavigating = true))
  navigation.addEventListener('navigate', ({ destination }) => {
    if (destination.sameDocument) return
    isNavigating = true
    setTimeout(() => (isNavigating = false), 1000) // The main process may refuse, and the page stays.
  })
  addEventListener('beforeunload', (event) => {
    if (isNavigating || !event.isTrusted) return
    event.stopImmediatePropagation()
    event.preventDefault()
    ipc.send('shell:close')
  })
}

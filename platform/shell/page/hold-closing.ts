import type { PageIpc } from './connect-page.ts'

/** When the user closes the window, the page stays until the main process has asked everybody. */
export function holdClosing(ipc: PageIpc): void {
  let isNavigating = false
  const navigates = () => {
    isNavigating = true
    setTimeout(() => (isNavigating = false), 1000)
  }
  addEventListener('shell:navigate', navigates)
  navigation.addEventListener('navigate', ({ destination }) => {
    if (!destination.sameDocument) navigates()
  })
  addEventListener('beforeunload', (event) => {
    if (isNavigating || !event.isTrusted) return
    event.stopImmediatePropagation()
    event.preventDefault()
    ipc.send('shell:close')
  })
}

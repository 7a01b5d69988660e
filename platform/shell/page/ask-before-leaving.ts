import type { PageIpc } from './connect-page.ts'

/**
 * Stops the page's end for a moment, so that the main process can refuse it. The answer to "shell:leaving" comes through
 * the engine's own question to the user, which the main process answers in the user's place.
 */
export function askBeforeLeaving(ipc: PageIpc): void {
  let isNavigating = false
  const navigates = () => {
    isNavigating = true
    setTimeout(() => (isNavigating = false), 1000)
  }
  addEventListener('shell:navigate', navigates)
  navigation.addEventListener('navigate', ({ destination }) => {
    if (!destination.sameDocument) navigates()
  })
  addEventListener(
    'beforeunload',
    () => {
      // Added only now, the listener runs after all of the page's own.
      const last = (event: BeforeUnloadEvent) => {
        const isRefused = event.defaultPrevented || Boolean(event.returnValue)
        if (isNavigating && !isRefused) return
        ipc.send('shell:leaving', { isNavigating, isRefused })
        event.preventDefault()
      }
      addEventListener('beforeunload', last, { once: true })
    },
    { capture: true },
  )
}

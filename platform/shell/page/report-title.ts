import type { PageIpc } from './connect-page.ts'

/** Tells each title that the page gives itself. A page without one leaves the window's alone. */
export function reportTitle(ipc: PageIpc): void {
  let last = ''
  const report = () => {
    if (!document.title || document.title === last) return
    last = document.title
    ipc.send('shell:title', last)
  }
  addEventListener('DOMContentLoaded', () => {
    report()
    if (document.head) {
      new MutationObserver(report).observe(document.head, { childList: true, characterData: true, subtree: true })
    }
  })
}

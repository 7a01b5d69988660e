import type { PageIpc } from './connect-page.ts'

/** Reports changes of the document's title. An empty title leaves the window's title unchanged. */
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

import type { OpenPage } from './open-pages.ts'

/** Returns a process's name in the metrics; empty if it renders no page. */
export function processName(pid: number, pages: readonly OpenPage[], mainPid = process.pid): string {
  if (pid === mainPid) return 'main'
  const page = pages.findLast((page) => page.pid === pid)
  if (!page) return ''
  if (page.title.startsWith('devtools://')) return 'devtools'
  if (page.title) return page.title
  // Of our own pages, only the hidden ones have no title.
  return URL.parse(page.address)?.pathname.endsWith('/index.html') ? 'mainRenderer' : page.address
}

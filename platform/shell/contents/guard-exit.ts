import { once } from 'node:events'
import type { DevToolsSession } from '../engine/dev-tools.ts'
import type { WebContents } from './web-contents.ts'

interface Leaving {
  isNavigating: boolean
  /** By the page itself. */
  isRefused: boolean
}

/**
 * Lets the application refuse the end of a page. A closing page makes the engine ask the user; this answers at once, in
 * the user's place.
 */
export function guardExit(contents: WebContents, session: DevToolsSession): void {
  let leaving: Promise<Leaving>
  const expect = () => {
    leaving = once(contents.ipc, 'shell:leaving').then(([, told]) => told as Leaving)
  }
  expect()
  contents.on('dom-ready', () => {
    // The engine asks only about pages that the user has touched.
    session.evaluate('0', { userGesture: true }).catch(() => {}) // The page has gone.
  })
  session.on('Page.javascriptDialogOpening', async ({ type }) => {
    if (type !== 'beforeunload') return
    const { isNavigating, isRefused } = await leaving
    expect()
    let isKept = isRefused
    if (!isRefused && !isNavigating) contents.emit('closing', { preventDefault: () => (isKept = true) })
    await session.send('Page.handleJavaScriptDialog', { accept: !isKept }).catch(() => {}) // The page has gone.
    if (isKept) contents.emit('kept')
  })
}

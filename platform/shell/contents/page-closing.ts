import { setTimeout as sleep } from 'node:timers/promises'
import type { DevToolsSession } from '../engine/dev-tools.ts'
import type { WebContents } from './web-contents.ts'

/** Runs what the page itself does before it unloads; true when that refuses. */
const askPage = `(() => {
  const event = document.createEvent('BeforeUnloadEvent')
  event.initEvent('beforeunload', false, true)
  dispatchEvent(event)
  return event.defaultPrevented || Boolean(event.returnValue)
})()`

const answerTimeMs = 3000

/** Lets the page and the application refuse to close, whoever wants it. */
export async function askToClose(contents: WebContents): Promise<void> {
  const hangs = sleep(answerTimeMs, false, { ref: false }) // Such a page can't refuse.
  let isKept = await Promise.race([refuses(contents), hangs])
  if (!isKept) contents.emit('closing', { preventDefault: () => (isKept = true) })
  if (isKept) contents.emit('kept')
  else contents.destroy()
}

async function refuses(contents: WebContents): Promise<boolean> {
  const session = await contents.devTools()
  if (contents.getURL() === '' || contents.isCrashed()) return false
  return session.evaluate<boolean>(askPage).catch(() => false) // It has just ended.
}

/**
 * Makes a click on the window's close button a question to us. The engine would ask the user, but only about pages that
 * were touched, and in a box of its own: this touches the page and dismisses the box before it is seen.
 */
export function holdClosing(contents: WebContents, session: DevToolsSession): void {
  const hasGone = () => {} // Then there is nothing left to hold.
  contents.ipc.on('shell:close', () => contents.close())
  contents.on('dom-ready', () => session.evaluate('0', { userGesture: true }).catch(hasGone))
  session.on('Page.javascriptDialogOpening', ({ type }) => {
    if (type === 'beforeunload') session.send('Page.handleJavaScriptDialog', { accept: false }).catch(hasGone)
  })
}

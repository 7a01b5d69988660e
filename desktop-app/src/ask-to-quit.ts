import { app, dialog } from '@orvelle/shell/electron.ts'
import { isQuitting } from './is-quitting.ts'
import { relaunchAfterEnd } from './relaunch.ts'
import { isTerminalOpen } from './terminal/serve-shell.ts'

let question: AbortController | undefined

/**
 * For the user's own click: they may have work running in a terminal. A signal quits without a question, because nobody
 * may be there to answer it.
 */
export async function askToQuit(): Promise<void> {
  if (await agreesToEndTerminals('Quit')) app.quit()
}

/** Resolves to false if the user refuses. */
export async function askToRestart(): Promise<boolean> {
  if (!(await agreesToEndTerminals('Restart'))) return false
  relaunchAfterEnd()
  app.quit()
  return true
}

async function agreesToEndTerminals(action: 'Quit' | 'Restart'): Promise<boolean> {
  if (!isTerminalOpen() || isQuitting()) return true
  question?.abort() // The new box comes to the front, and the former one counts as cancelled.
  question = new AbortController()
  const cancel = 1
  const { response } = await dialog.showMessageBox({
    type: 'question',
    title: 'A terminal is still open',
    message: `If you ${action.toLowerCase()} Orvelle now, you lose what is running in the terminal.`,
    buttons: [action, 'Cancel'],
    defaultId: cancel,
    cancelId: cancel,
    signal: question.signal,
  })
  return response !== cancel
}

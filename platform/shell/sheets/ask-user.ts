import { app } from '../app/app.ts'
import type { AppWindow } from '../windows/all-windows.ts'
import { expectAnswer } from '../windows/user-elsewhere.ts'
import { openSheets } from './open-sheets.ts'
import type { SheetAnswers, SheetContent } from './sheet-content.ts'
import { Sheet } from './sheet.ts'

/** A hidden window kept ready for the next menu or box, because opening one takes noticeably long. */
let spare: Promise<Sheet> | undefined

export function prepareToAsk(): void {
  spare ??= Sheet.open()
  spare.catch(() => (spare = undefined)) // The next caller retries.
}

/**
 * Shows a menu or a box and resolves with the user's answer, or with null if it was dismissed. The signal dismisses it
 * as well. Waits until the application is ready.
 */
export async function askUser<Content extends SheetContent>(
  content: Content,
  parent?: AppWindow,
  signal?: AbortSignal,
): Promise<SheetAnswers[Content['kind']] | null> {
  await app.whenReady()
  // The page of the kept window may have crashed meanwhile.
  const taken = spare?.then((kept) => (kept.isClosed ? Sheet.open() : kept)) ?? Sheet.open()
  spare = undefined
  const sheet = await taken
  openSheets.add(content)
  const answer = await sheet.ask(content, parent, signal).finally(() => openSheets.delete(content))
  if (answer !== null) expectAnswer() // A menu of the tray opens without a window of ours.
  if (spare || sheet.isClosed) sheet.close()
  else spare = taken
  return answer as SheetAnswers[Content['kind']] | null
}

// Asks in a box whether to replace what is installed. Exits with 0 if the user agrees.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { app, dialog } from '@orvelle/shell/electron.ts'

const [message, detail, keep, replace] = process.argv.slice(2) as [string, string, string, string]
const folder = mkdtempSync(path.join(tmpdir(), 'orvelle-question-')) // The installed version may be running in its own.
process.once('exit', () => rmSync(folder, { recursive: true, force: true }))
app.setPath('userData', folder)
const answer = await dialog
  .showMessageBox({
    type: 'question',
    title: 'Orvelle',
    message,
    detail,
    buttons: [keep, replace],
    cancelId: 0,
  })
  .catch((error: Error) => console.error(`The question "${message}" can't be asked: ${error.message}`))
app.exit(answer?.response === 1 ? 0 : 1)

// Asks in a box whether to replace a newer version by an older one. Exits with 0 if the user agrees.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { app, dialog } from '@orvelle/shell/electron.ts'

const [newer, older] = process.argv.slice(2)
const folder = mkdtempSync(path.join(tmpdir(), 'orvelle-question-')) // The newer version may be running in its own.
process.once('exit', () => rmSync(folder, { recursive: true, force: true }))
app.setPath('userData', folder)
const answer = await dialog
  .showMessageBox({
    type: 'question',
    title: 'Orvelle',
    message: `Go back to Orvelle ${older}?`,
    detail: `Version ${newer} is installed, which is newer.`,
    buttons: [`Keep ${newer}`, `Go back to ${older}`],
    cancelId: 0,
  })
  .catch(({ message }: Error) => console.error(`The way back to ${older} can't be offered: ${message}`))
app.exit(answer?.response === 1 ? 0 : 1)

import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { dialog } from '@orvelle/shell/electron.ts'
import { expect, onTestFinished, test } from 'vitest'
import { startShell } from '../fixtures/shell/start-shell.ts'

const { hands } = await startShell()

/** Shows a box, presses keys in it and gives the answer. */
async function answer<Answer>(show: () => Promise<Answer>, ...keys: string[]): Promise<Answer> {
  let answered: Promise<Answer> | undefined
  await hands.opening(() => (answered = show()))
  await hands.press(...keys)
  return answered!
}

test('a message box answers the chosen button, and the cancelling one when it is closed', async () => {
  const options = { message: 'Leave the room?', buttons: ['Leave', 'Stay', 'Cancel'], checkboxLabel: "Don't ask again" }
  const ask = () => dialog.showMessageBox(options)

  expect(await answer(ask, 'Enter')).toEqual({ response: 0, checkboxChecked: false })
  expect(await answer(ask, 'Right', 'Enter')).toEqual({ response: 1, checkboxChecked: false })
  expect(await answer(ask, 'Escape')).toEqual({ response: 2, checkboxChecked: false })
  expect(await answer(ask, 'Shift+Tab', ' ', 'Enter')).toEqual({ response: 0, checkboxChecked: true })
})

test('an error box counts as answered once it has been dismissed', async () => {
  let isDismissed = false
  await hands.opening(() => void dialog.showErrorBox('Error', 'It broke').then(() => (isDismissed = true)))
  expect(isDismissed).toBe(false)

  await hands.press('Enter')

  await expect.poll(() => isDismissed).toBe(true)
})

test('the file chooser opens folders, keeps to the kinds asked for and answers several paths', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'chooser-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  await mkdir(path.join(folder, 'pictures'))
  for (const name of ['a.png', 'b.txt', 'c.PNG', '<i>d.png']) await writeFile(path.join(folder, 'pictures', name), '')
  const choose = () =>
    dialog.showOpenDialog({
      defaultPath: folder,
      filters: [{ name: 'Images', extensions: ['png'] }],
      properties: ['openFile', 'multiSelections'],
    })
  const chosen = (...names: string[]) => names.map((name) => path.join(folder, 'pictures', name))

  expect(await answer(choose, 'p', 'Enter', 'Down', 'Enter')).toEqual({
    canceled: false,
    filePaths: chosen('<i>d.png'),
  })
  expect(await answer(choose, 'p', 'Enter', 'a', 'Shift+Down', 'Enter')).toEqual({
    canceled: false,
    filePaths: chosen('a.png', 'c.PNG'),
  })
  expect(await answer(choose, 'Escape')).toEqual({ canceled: true, filePaths: [] })
})

import { execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { WebContents } from '@orvelle/shell/contents/web-contents.ts'
import { dialog, screen } from '@orvelle/shell/electron.ts'
import type { OpenDialogOptions } from 'electron'
import { expect, onTestFinished, test } from 'vitest'
import { noticeSeconds } from '../fixtures/input.ts'
import { startShell } from '../fixtures/shell/start-shell.ts'

const { hands } = await startShell()
const noticeMs = noticeSeconds * 1000
/** The shell doesn't list its own pages, and may load one long before it shows it. */
const ownPages = new Set<WebContents>()
const { loadURL } = WebContents.prototype
WebContents.prototype.loadURL = function (...request) {
  ownPages.add(this)
  return loadURL.apply(this, request)
}

const inOwnPages = (script: string): Promise<unknown[]> =>
  Promise.all([...ownPages].filter((page) => !page.isDestroyed()).map((page) => page.executeJavaScript(script)))

const shownText = async () => (await inOwnPages('document.body.innerText')).join()

/** Shows a message box, and waits until it takes keys. */
async function opening(show: () => void): Promise<void> {
  await hands.opening(show)
  await expect.poll(() => inOwnPages('document.hasFocus()')).toContain(true)
  await sleep(noticeMs)
}

/** Shows a dialog, presses the keys, waits for the patterns among them to show, and returns the result. */
async function answer<Answer>(show: () => Promise<Answer>, ...steps: (string | RegExp)[]): Promise<Answer> {
  let answered: Promise<Answer> | undefined
  await opening(() => (answered = show()))
  for (const step of steps) {
    if (typeof step === 'string') await hands.press(step)
    else await expect.poll(shownText).toMatch(step)
  }
  return answered!
}

test('a message box returns the chosen button, or the cancel button when it is closed', async () => {
  const options = { message: 'Leave the room?', buttons: ['Leave', 'Stay', 'Cancel'], checkboxLabel: "Don't ask again" }
  const ask = () => dialog.showMessageBox(options)

  expect(await answer(ask, 'Enter')).toEqual({ response: 0, checkboxChecked: false })
  expect(await answer(ask, 'Right', 'Enter')).toEqual({ response: 1, checkboxChecked: false })
  expect(await answer(ask, 'Escape')).toEqual({ response: 2, checkboxChecked: false })
  expect(await answer(ask, 'Shift+Tab', ' ', 'Enter')).toEqual({ response: 0, checkboxChecked: true })
  const askOtherwise = () => dialog.showMessageBox({ ...options, defaultId: 2, cancelId: 1 })
  expect(await answer(askOtherwise, 'Enter')).toEqual({ response: 2, checkboxChecked: false })
  expect(await answer(askOtherwise, 'Escape')).toEqual({ response: 1, checkboxChecked: false })
})

test('several boxes can be open at once, also after a long idle time', async () => {
  await sleep(20_000) // Long enough for Chromium to suspend an idle background page.
  const ask = (message: string) => dialog.showMessageBox({ message, buttons: ['Yes', 'No'] })
  let first: Promise<{ response: number }> | undefined
  await opening(() => (first = ask('First')))

  expect((await answer(() => ask('Second'), 'Right', 'Enter')).response).toBe(1)

  const isFirst = `document.hasFocus() && document.body.innerText.includes('First')`
  await expect.poll(() => inOwnPages(isFirst)).toContain(true)
  await sleep(noticeMs)
  await hands.press('Enter')
  expect((await first)?.response).toBe(0)
})

test('a box that belongs to no window opens on the monitor with the mouse pointer', async () => {
  const addMonitor = (...words: string[]) =>
    execFileSync('xrandr', ['-d', process.env.DISPLAY!, '--setmonitor', ...words])
  addMonitor('left', '800/200x900/225+0+0', 'screen')
  addMonitor('right', '800/200x900/225+800+0', 'none')
  await expect.poll(() => screen.getAllDisplays()).toHaveLength(2)
  await hands.click(1500, 800)
  await expect.poll(() => screen.getCursorScreenPoint()).toEqual({ x: 1500, y: 800 })

  await opening(() => void dialog.showMessageBox({ message: 'Leave the room?' }))
  await expect.poll(() => inOwnPages('screenX + outerWidth / 2')).toContain(1200)
  await hands.press('Enter')
})

test('an error box resolves once it has been dismissed', async () => {
  let isDismissed = false
  await opening(() => void dialog.showErrorBox('Error', 'It broke').then(() => (isDismissed = true)))
  expect(isDismissed).toBe(false)

  await hands.press('Enter')

  await expect.poll(() => isDismissed).toBe(true)
})

test('a box whose page crashes counts as closed, and the next ones open', async () => {
  const ask = () => dialog.showMessageBox({ message: 'Leave the room?', buttons: ['Leave', 'Cancel'] })
  const crash = async () => {
    for (const page of ownPages) page.forcefullyCrashRenderer()
    await expect.poll(() => [...ownPages].every((page) => page.isDestroyed())).toBe(true)
  }
  let first: ReturnType<typeof ask> | undefined
  await hands.opening(() => (first = ask()))
  await crash()
  expect((await first)?.response).toBe(1)

  expect((await answer(ask, 'Enter')).response).toBe(0)
  await crash() // Now the window is hidden and kept for the next box.
  expect((await answer(ask, 'Enter')).response).toBe(0)
})

test('the file chooser opens folders, applies its filters and returns several paths', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'chooser-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  await mkdir(path.join(folder, 'pictures'))
  for (const name of ['a.png', 'b.txt', 'c.PNG', '<i>d.png']) await writeFile(path.join(folder, 'pictures', name), '')
  const images = { name: 'Images', extensions: ['png'] }
  const choose = (properties: OpenDialogOptions['properties'] = ['openFile', 'multiSelections']) =>
    dialog.showOpenDialog({ defaultPath: folder, filters: [images], properties })
  const chosen = (...names: string[]) => names.map((name) => path.join(folder, 'pictures', name))
  const intoPictures = [/pictures/, 'p', 'Enter']

  expect(await answer(choose, ...intoPictures, /a\.png/, 'Down', 'Enter')).toEqual({
    canceled: false,
    filePaths: chosen('<i>d.png'),
  })
  expect(await answer(choose, ...intoPictures, /a\.png/, 'a', 'Shift+Down', 'Enter')).toEqual({
    canceled: false,
    filePaths: chosen('a.png', 'c.PNG'),
  })
  const typed = [/pictures/, 'Control+l', ...'/pictures/b.txt', 'Enter']
  expect(await answer(choose, ...typed)).toEqual({ canceled: false, filePaths: chosen('b.txt') })
  const missing = [/pictures/, 'Control+l', ...'/missing', 'Enter', /can't be opened/, 'Escape']
  expect(await answer(choose, ...missing)).toEqual({ canceled: true, filePaths: [] })
  expect(await answer(() => choose(['openDirectory']), ...intoPictures, /Nothing here/, 'Enter')).toEqual({
    canceled: false,
    filePaths: [path.join(folder, 'pictures')],
  })
})

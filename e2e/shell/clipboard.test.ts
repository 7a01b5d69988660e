import { BrowserWindow, clipboard } from '@orvelle/shell/electron.ts'
import { expect, test } from 'vitest'
import { startShell } from '../fixtures/shell/start-shell.ts'

const { hands } = await startShell()

test('text is cut and pasted between the pages and the main process', async () => {
  const window = new BrowserWindow({ x: 0, y: 0, width: 600, height: 400, frame: false })
  await window.loadURL('http://orvelle.localhost/field.html')
  const text = () => window.webContents.executeJavaScript('document.querySelector("textarea").value')
  clipboard.writeText('from the main process ✓')
  const focused = () => window.webContents.executeJavaScript('document.hasFocus() && document.activeElement.localName')
  await expect.poll(focused).toBe('textarea')

  await hands.press('Control+v')
  await expect.poll(text).toBe('from the main process ✓')

  await hands.press('.', 'Control+a', 'Control+x')
  await expect.poll(() => clipboard.readText()).toBe('from the main process ✓.')
  await expect.poll(text).toBe('')
})

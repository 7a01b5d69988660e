import { cpSync, globSync, mkdtempSync, rmSync } from 'node:fs'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { BrowserWindow } from '@orvelle/shell/electron.ts'
import { afterAll, expect, test } from 'vitest'
import { startShell } from '../fixtures/shell/start-shell.ts'

const packageFolder = path.dirname(createRequire(import.meta.url).resolve('playwright-core/package.json'))
/** Chromium takes no compressed fonts from the system, and this is the only other one that the tests' packages have. */
const [font] = globSync('lib/vite/**/codicon*.ttf', { cwd: packageFolder })

const dataHome = mkdtempSync(path.join(tmpdir(), 'orvelle-fonts-'))
cpSync(path.join(packageFolder, font!), path.join(dataHome, 'fonts/codicon.ttf'))
process.env.XDG_DATA_HOME = dataHome
await startShell()
afterAll(() => rmSync(dataHome, { recursive: true }))

test('pages find the fonts that users have installed for themselves', async () => {
  const window = new BrowserWindow()
  await window.loadFile('field.html')
  const load = `new FontFace('Icons', 'local("codicon")').load().then(({ status }) => status)`
  expect(await window.webContents.executeJavaScript(load)).toBe('loaded')
})

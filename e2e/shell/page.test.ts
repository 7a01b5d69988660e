import { once } from 'node:events'
import { BrowserWindow, nativeTheme } from '@orvelle/shell/electron.ts'
import { runtime } from '@orvelle/shell/engine/runtime.ts'
import { expect, test, vi } from 'vitest'
import { startShell } from '../fixtures/shell/start-shell.ts'

await startShell()

const kinds = [
  ['plain', { frame: false }],
  ['transparent', { transparent: true }],
] as const

async function open(options: Electron.BrowserWindowConstructorOptions) {
  const window = new BrowserWindow({ width: 500, height: 300, ...options })
  await window.loadFile('field.html')
  return { window, run: (code: string) => window.webContents.executeJavaScript(code, true) }
}

test.each(kinds)('the page of a %s window has its zoom and the colours of the application', async (_, options) => {
  const { window, run } = await open({ ...options, webPreferences: { zoomFactor: 1.25 } })
  const facts = () =>
    run(`[innerWidth, innerHeight, devicePixelRatio, matchMedia('(prefers-color-scheme: dark)').matches]`)
  await expect.poll(facts).toEqual([400, 240, 1.25, true])
  nativeTheme.themeSource = 'light'
  window.webContents.setZoomLevel(0)
  await expect.poll(facts).toEqual([500, 300, 1, false])
  nativeTheme.themeSource = 'system'
  window.webContents.reload()
  await once(window.webContents, 'did-finish-load')
  await expect.poll(facts).toEqual([500, 300, 1, true])
  window.destroy()
})

test.each(kinds)('the page of a %s window stays in the application and opens no window', async (_, options) => {
  const { window, run } = await open(options)
  const address = window.webContents.getURL()
  expect(await run(`String(open('/plain.html'))`)).toBe('null')
  await run(`document.body.innerHTML = '<a href="/plain.html" target="new">Link</a>'; document.links[0].click()`)
  const leave = `location.href = 'http://127.0.0.1:9/'; setTimeout(resolve, 500, 'still here')`
  expect(await run(`new Promise((resolve) => { ${leave} })`)).toBe('still here')
  expect(window.webContents.getURL()).toBe(address)
  window.destroy()
})

test.each(kinds)('the page of a %s window closes it cleanly', async (_, options) => {
  const { window, run } = await open(options)
  const told: string[] = []
  for (const event of ['close', 'closed']) window.on(event, () => told.push(event))
  window.webContents.on('render-process-gone', () => told.push('crashed'))
  await run('setTimeout(() => window.close())')
  await expect.poll(() => told).toEqual(['close', 'closed'])
})

test('a hidden page runs at full speed and gets the camera without a prompt', async () => {
  const { window, run } = await open({ show: false })
  const turns = await run(`new Promise((resolve) => {
    let turns = 0
    setInterval(() => turns++, 10)
    setTimeout(() => resolve(turns), 2000)
  })`)
  expect(turns).toBeGreaterThan(10) // A throttled page would get two.
  const permission = (name: string) =>
    run(`navigator.permissions.query({ name: '${name}' }).then(({ state }) => state)`)
  expect([await permission('camera'), await permission('microphone')]).toEqual(['granted', 'granted'])
  window.destroy()
})

test('the application can send input to a page as its user does', async () => {
  const { window, run } = await open({ frame: false })
  await expect.poll(() => run('document.hasFocus()')).toBe(true)
  await run(`document.querySelector('textarea').focus()`)
  for (const keyCode of ['h', 'i']) window.webContents.sendInputEvent({ type: 'char', keyCode })
  await expect.poll(() => run(`document.querySelector('textarea').value`)).toBe('hi')
  window.destroy()
})

test("a page's process is found, although Chromium doesn't know it yet when the page has loaded", async () => {
  vi.spyOn(runtime().engine, 'processOf').mockRejectedValueOnce(new Error('Process not found'))
  const { window } = await open({})
  await expect.poll(() => window.webContents.getOSProcessId()).toBeGreaterThan(0)
  window.destroy()
})

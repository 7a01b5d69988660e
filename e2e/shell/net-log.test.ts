import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { app, BrowserWindow, netLog } from '@orvelle/shell/electron.ts'
import { expect, test } from 'vitest'
import { startShell } from '../fixtures/shell/start-shell.ts'

await startShell()

test('the net log lists the requests of all pages, old and new, but no tokens', async () => {
  const file = path.join(app.getPath('userData'), 'netlog.json')
  const address = (name: string) => `http://orvelle.localhost/field.html?page=${name}&token=secret`
  const old = new BrowserWindow()
  await old.loadURL(address('old'))

  await netLog.startLogging(file)
  await old.loadURL(address('old again'))
  const fresh = new BrowserWindow()
  await fresh.loadURL(address('new'))
  await fresh.webContents.executeJavaScript('fetch("/missing").then(() => {})')
  await fresh.webContents.executeJavaScript('void new WebSocket("ws://user:secret@orvelle.localhost/none")')
  await netLog.stopLogging()

  const text = await readFile(file, 'utf8')
  const { events } = JSON.parse(text) as { events: { event: string; url?: string; status?: number }[] }
  const urls = events.flatMap(({ url }) => url ?? [])
  expect(urls.filter((url) => url.includes('page='))).toEqual([
    'http://orvelle.localhost/field.html?page=old%20again&token=[redacted]',
    'http://orvelle.localhost/field.html?page=new&token=[redacted]',
  ])
  expect(events).toContainEqual(expect.objectContaining({ event: 'responseReceived', status: 404 }))
  expect(text).not.toContain('secret')
})

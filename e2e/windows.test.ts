import { BrowserWindowOrvelle } from '@orvelle/desktop-app/src/windows/browser-window-orvelle.ts'
import { windowKinds } from '@orvelle/desktop-app/src/windows/kinds/window-kinds.ts'
import { ReflexiveWindowHandlers } from '@orvelle/desktop-app/src/windows/reflexive-window-handlers.ts'
import { WindowCreationService } from '@orvelle/desktop-app/src/windows/window-creation-service.ts'
import type { RoutedChatRecord } from '@orvelle/lib-ipc/contracts/types/chat.ts'
import type { WindowKind } from '@orvelle/lib-ipc/contracts/types/windows.ts'
import { connectMainProcess } from '@orvelle/lib-ipc/rpc/connect-main-process.ts'
import { getWebContentsRegistry } from '@orvelle/lib-ipc/rpc/web-contents-registry.ts'
import { BrowserWindow, ipcMain, webContents } from '@orvelle/shell/electron.ts'
import { servePages } from '@orvelle/shell/messages/pages.ts'
import { expect, test } from 'vitest'
import { startShell } from './fixtures/shell/start-shell.ts'
import { until } from './patience.ts'

await startShell()
let missingPage = ''
servePages(({ url }, response) => {
  if (missingPage && url?.includes(missingPage)) response.writeHead(404).end()
  else response.writeHead(200, { 'content-type': 'text/html' }).end('<!doctype html><body>')
})
connectMainProcess({ ipcMain, webContents })

const display = { scale: 100 }
const windows = new BrowserWindowOrvelle({ getDisplayScaleFactorForWindow: () => display.scale })
new ReflexiveWindowHandlers(windows).register()
const creation = new WindowCreationService(getWebContentsRegistry(), windows)
const background = await creation.createBackgroundRenderer('')
getWebContentsRegistry().add('main', background.webContentsId)

const bounds = { x: 100, y: 100, width: 400, height: 300 }
const inPage = (wcId: number, code: string) => webContents.fromId(wcId)!.executeJavaScript(code)

test.each(Object.keys(windowKinds) as WindowKind[])('the window "%s" opens where it should', async (kind) => {
  const { bwId, wcId } = await creation.createWindow(kind, { bounds, zoom: 1, aspectRatio: 4 / 3 })
  expect(windows.getWebContentsId(bwId)).toBe(wcId)
  await expect.poll(() => windows.getBounds(bwId)).toMatchObject({ x: 100, y: 100 })
  expect(await inPage(wcId, 'new URLSearchParams(location.search).get("window.name")')).toBe(kind)
  BrowserWindow.fromId(bwId)!.destroy()
})

test('a window that cannot be created rejects with the reason and leaves nothing behind', async () => {
  const before = BrowserWindow.getAllWindows().length
  missingPage = 'proc-inspector'
  await expect(creation.createWindow('inspector', { bounds })).rejects.toThrow()
  await expect(creation.createWindow('pair-window', { bounds })).rejects.toThrow('need an initial aspect ratio')
  await expect(creation.createWindow('constructor', {})).rejects.toThrow(
    'Case missed in createWindow. Window name: constructor',
  )
  expect(BrowserWindow.getAllWindows()).toHaveLength(before)
})

test('a page acts on its own window, which follows the scale of its display', async () => {
  const { bwId, wcId } = await creation.createWindow('settings', { bounds, zoom: 1 })
  await inPage(wcId, `ipcRenderer.invoke('reflexive-showInactive')`)
  const animation = { newSize: { height: 400 }, duration: 100, accountForZoom: true }
  await inPage(wcId, `ipcRenderer.invoke('reflexive-setSizeAnimated', ${JSON.stringify(animation)})`)
  expect(windows.getBounds(bwId)).toEqual({ ...bounds, height: 400 })

  display.scale = 150
  windows.forceUpdateAllZoomedWindows()
  expect(await inPage(wcId, `ipcRenderer.invoke('reflexive-getBounds')`)).toEqual({
    result: 'success',
    data: { x: 100, y: 100, width: 600, height: 600 },
  })
  await expect.poll(() => inPage(wcId, 'innerWidth')).toBe(400)
  display.scale = 100
  windows.close(bwId)
  await windows.onClosed(bwId)
})

test('during a session the user can hide the chat window but not close it', async () => {
  const room = { room: 'Tips', orvelleId: 'a' }
  creation.chat.startSession('a')
  const { bwId, wcId } = await creation.createWindow('Orvelle Chat', { bounds, queryParams: room })
  BrowserWindow.fromId(bwId)!.close()
  await expect.poll(() => windows.isVisible(bwId)).toBe(false)
  expect(await creation.createWindow('Orvelle Chat', { bounds, queryParams: room })).toEqual({ bwId, wcId })
  expect(windows.isVisible(bwId)).toBe(true)

  await inPage(wcId, `ipcRenderer.once('chat-messages-batch', (_, batch) => (document.title = batch[0].messageId))`)
  creation.chat.batches.pageSubscribed(webContents.fromId(wcId)!)
  creation.chat.batches.add({ messageId: 'first' } as RoutedChatRecord)
  await expect.poll(() => inPage(wcId, 'document.title')).toBe('first')

  creation.closeChatWindow()
  await expect.poll(() => windows.isDestroyed(bwId)).toBe(true)
})

test('a chat request for another room waits for the page that is loading', async () => {
  const request = (orvelleId: string) => creation.createWindow('Orvelle Chat', { bounds, queryParams: { orvelleId } })
  const [first, second] = await Promise.all([
    request('a'),
    until('the chat window', () => creation.chat.browserWindow, 1).then(() => request('b')),
  ])
  expect(second).toEqual(first)
  expect(await inPage(first.wcId, 'location.search')).toContain('orvelleId=b')
  creation.destroyChatWindow()
  await expect.poll(() => windows.isDestroyed(first.bwId)).toBe(true)
})

test('a crashed window is distinguished from a closed one, and the others are notified of both', async () => {
  await inPage(
    background.webContentsId,
    `ipcRenderer.on('ipc-registry:port-removed', (_, id) => (globalThis.gone ??= []).push(id))`,
  )
  const crashing = await creation.createRemoteControlProcess()
  webContents.fromId(crashing.webContentsId)!.forcefullyCrashRenderer()
  await expect(crashing.whenReady()).rejects.toMatchObject({ name: 'WindowClosedError' })
  expect((await crashing.whenClosed()).reason).not.toBe('clean-exit')

  const closing = await creation.createRemoteControlProcess()
  closing.browserWindow.destroy()
  expect(await closing.whenClosed()).toEqual({ reason: 'clean-exit', exitCode: 0 })
  // Windows of the tests before may still be closing.
  const gone = `gone.filter((id) => id >= ${crashing.webContentsId})`
  await expect
    .poll(() => inPage(background.webContentsId, gone))
    .toEqual([crashing.webContentsId, closing.webContentsId])
})

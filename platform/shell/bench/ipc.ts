import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { WebSocketServer } from 'ws'
import { BrowserWindow, ipcMain } from '../electron.ts'
import { pagesOrigin, servePages } from '../messages/pages.ts'
import { type Figure, medianTime } from './figure.ts'
import { readyShell } from './ready-shell.ts'

/**
 * Runs in the page and times consecutive requests. The page's clock is too coarse for a single fast request, so each
 * sample is the mean of several.
 */
const timeEach = `async (count, ask) => {
  const times = []
  const together = count > 100 ? 10 : 1
  for (let i = 0; i < count; i += together) {
    const start = performance.now()
    for (let j = 0; j < together; j++) await ask(i + j)
    times.push((performance.now() - start) / together)
  }
  return times
}`

/** Times a request from a page to the main process, against a bare WebSocket echo. */
export async function benchIpc(): Promise<Figure[]> {
  await readyShell()
  const sockets = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  sockets.on('connection', (socket) =>
    socket.on('message', (data, isBinary) => socket.send(data, { binary: isBinary })),
  )
  await once(sockets, 'listening')
  ipcMain.handle('bench-echo', (_event, value) => value)
  servePages((_request, response) => response.writeHead(200, { 'content-type': 'text/html' }).end('<h1>Messages</h1>'))
  const window = new BrowserWindow()
  await window.loadURL(pagesOrigin)
  const run = (script: string) => window.webContents.executeJavaScript(script) as Promise<number[]>
  await run(`new Promise((resolve) => {
    window.socket = new WebSocket('ws://127.0.0.1:${(sockets.address() as AddressInfo).port}')
    socket.binaryType = 'arraybuffer'
    socket.onopen = () => resolve([])
  })`)

  const figures: Figure[] = []
  for (const [name, count, value] of [
    ['ipc: small message', 1000, '{ number: i, text: "hello" }'],
    ['ipc: 1 MB', 50, 'new Uint8Array(2 ** 20)'],
  ] as const) {
    const bareValue = count > 100 ? `JSON.stringify(${value})` : value
    const own = `(${timeEach})(${count}, (i) => ipcRenderer.invoke('bench-echo', ${value}))`
    const bare = `(${timeEach})(${count}, (i) => new Promise((resolve) => {
      socket.onmessage = resolve
      socket.send(${bareValue})
    }))`
    await run(own) // Both sides warm up.
    await run(bare)
    const [first, firstBare, second, secondBare] = [await run(own), await run(bare), await run(own), await run(bare)]
    figures.push(medianTime(name, [...first, ...second], [...firstBare, ...secondBare]))
  }
  window.destroy()
  ipcMain.removeHandler('bench-echo')
  sockets.close()
  return figures
}

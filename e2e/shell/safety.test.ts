import { once } from 'node:events'
import { createServer, request, type OutgoingHttpHeaders } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { BrowserWindow } from '@orvelle/shell/electron.ts'
import { runtime } from '@orvelle/shell/engine/runtime.ts'
import { expect, test, vi } from 'vitest'
import { startShell } from '../fixtures/shell/start-shell.ts'

await startShell()

const ownPage = { host: 'orvelle.localhost', origin: 'http://orvelle.localhost' }
const upgrade = {
  connection: 'Upgrade',
  upgrade: 'websocket',
  'sec-websocket-key': 'dGhlIHNhbXBsZSBub25jZQ==',
  'sec-websocket-version': '13',
}
const admit = vi.spyOn(runtime().server, 'admit')
const window = new BrowserWindow({ show: false })
await window.loadFile('plain.html')
const [secret] = admit.mock.calls[0]!
/** Read from Chromium's command line, where any local program can find it. */
const port = Number(/127\.0\.0\.1:(\d+)/.exec(runtime().engine.process.spawnargs.join(' '))![1])

/** Returns the HTTP status that a program without a window's secret gets. */
async function statusOf(path: string, headers: OutgoingHttpHeaders): Promise<number> {
  const asked = request({ port, host: '127.0.0.1', path, headers, method: path === answerNow ? 'POST' : 'GET' }).end()
  const [response] = await Promise.race([once(asked, 'response'), once(asked, 'upgrade')])
  asked.destroy()
  return response.statusCode
}
const answerNow = '/shell/answer-now'

test.each([
  ['a page by another name', '/plain.html', { host: `127.0.0.1:${port}` }],
  ['a page by a name that leads here', '/plain.html', { host: 'foreign.example' }],
  ['an answer without a secret', answerNow, ownPage],
  ['an answer with a wrong secret', answerNow, { ...ownPage, 'x-secret': 'x'.repeat(32) }],
  ['messages without a secret', '/', { ...ownPage, ...upgrade }],
  ['messages with a wrong secret', '/', { ...ownPage, ...upgrade, 'sec-websocket-protocol': 'orvelle, xxx' }],
  [
    "messages with a window's secret, for another page",
    '/',
    { ...ownPage, ...upgrade, origin: 'http://foreign.example', 'sec-websocket-protocol': `orvelle, ${secret}` },
  ],
])('a local program that asks for %s is refused', async (_, path, headers) => {
  expect(await statusOf(path, headers)).toBe(403)
})

test('a local program that resets a refused upgrade does no harm', async () => {
  const socket = connect({ port, host: '127.0.0.1', allowHalfOpen: true })
  socket.write('GET / HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n')
  await once(socket, 'data')
  socket.resetAndDestroy()
  expect(await statusOf('/plain.html', ownPage)).toBe(200)
})

test.each(['/%E0%A4%A', '/%00', '//', '/../start-shell.ts', '/..%2fstart-shell.ts'])(
  'the address %s gets no file and does no harm',
  async (path) => expect(await statusOf(path, ownPage)).toBe(404),
)

test("a foreign page gets nothing, even with a window's secret", async () => {
  const foreign = createServer((_request, response) => response.end('<!doctype html>')).listen(0, '127.0.0.1')
  await once(foreign, 'listening')
  await window.loadURL(`http://127.0.0.1:${(foreign.address() as AddressInfo).port}/`)
  const run = (code: string) => window.webContents.executeJavaScript(code)
  expect(await run('typeof ipcRenderer')).toBe('undefined')
  await expect(run(`fetch('http://orvelle.localhost/plain.html')`)).rejects.toThrow('Failed to fetch')
  const socket = `new WebSocket('ws://orvelle.localhost/', ['orvelle', '${secret}'])`
  expect(
    await run(`new Promise((resolve) => {
    Object.assign(${socket}, { onopen: () => resolve('open'), onerror: () => resolve('refused') })
  })`),
  ).toBe('refused')
  foreign.close()
})

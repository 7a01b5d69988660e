import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import { BrowserWindow, ipcMain, MessageChannelMain } from '@orvelle/shell/electron.ts'
import { runtime } from '@orvelle/shell/engine/runtime.ts'
import { expect, test } from 'vitest'
import { startShell } from '../fixtures/shell/start-shell.ts'
import { keepTrying } from '../patience.ts'

await startShell()

async function open(options: Electron.BrowserWindowConstructorOptions = {}) {
  const window = new BrowserWindow({ show: false, frame: false, ...options })
  await window.loadFile('plain.html')
  const run = (code: string) => window.webContents.executeJavaScript(code)
  return { window, contents: window.webContents, run }
}

const plain = await open()
const transparent = await open({ transparent: true })
const kinds = [
  ['plain', plain],
  ['transparent', transparent],
] as const

test('values arrive unchanged and in order, and an unserializable one throws at the sender', async () => {
  const value = {
    map: new Map<unknown, unknown>([[1, { deep: [null, undefined] }]]),
    bytes: Buffer.from([0, 255]), // The main process uses Buffers for bytes.
    date: new Date(5),
    absent: undefined,
    none: null,
  }
  const heard: unknown[] = []
  ipcMain.on('value', (_event, ...args: unknown[]) => heard.push(args))
  await plain.run(`ipcRenderer.on('back', (_event, value) => ipcRenderer.send('value', value, 'last' in value))`)
  plain.contents.send('back', value)
  plain.contents.send('back', { last: 1 })
  await expect.poll(() => heard).toHaveLength(2)
  expect(heard).toEqual([
    [value, false],
    [{ last: 1 }, true],
  ])
  expect(Object.keys((heard[0] as [object])[0])).toContain('absent')

  for (const bad of ['() => 1', 'Symbol()', 'Promise.resolve()', '{ deep: [() => 1] }']) {
    await expect(plain.run(`ipcRenderer.send('value', ${bad})`)).rejects.toThrow()
  }
  expect(() => plain.contents.send('back', () => 1)).toThrow("A function can't be sent to another process")
})

test('requests resolve with their result or reject with the reason', async () => {
  ipcMain.handle('half', (event, value: number) => {
    if (value % 2) throw new RangeError(`${value} is odd`)
    return [value / 2, event.sender.id]
  })
  expect(await plain.run(`ipcRenderer.invoke('half', 4)`)).toEqual([2, plain.contents.id])
  await expect(plain.run(`ipcRenderer.invoke('half', 3)`)).rejects.toThrow('RangeError: 3 is odd')
  await expect(plain.run(`ipcRenderer.invoke('nobody')`)).rejects.toThrow("No handler registered for 'nobody'")
})

test.each(kinds)('a %s window still gets its replies after a listener throws', async (_, { run, contents }) => {
  const faults: unknown[] = []
  const earlier = process.listeners('uncaughtException')
  process.removeAllListeners('uncaughtException').on('uncaughtException', (fault) => faults.push(fault))
  ipcMain.removeAllListeners('now').on('now', (event, value: number) => {
    if (value < 0) throw new Error('below zero')
    event.returnValue = { twice: value * 2, text: 'ä' }
  })
  expect(await run(`ipcRenderer.sendSync('now', 4)`)).toEqual({ twice: 8, text: 'ä' })
  expect(await run(`[ipcRenderer.sendSync('now', -1), ipcRenderer.sendSync('nobody')]`)).toEqual([null, null])
  await run(`ipcRenderer.send('now', -1)`)
  expect(await run(`ipcRenderer.invoke('half', 4)`)).toEqual([2, contents.id])
  await expect.poll(() => faults).toEqual([new Error('below zero'), new Error('below zero')])
  process.removeAllListeners('uncaughtException')
  for (const listener of earlier) process.on('uncaughtException', listener)
})

test('two pages talk over ports from the main process, until one closes', async () => {
  const { port1, port2 } = new MessageChannelMain()
  for (const { run } of [plain, transparent]) {
    await run(`ipcRenderer.once('port', ({ ports: [port] }) => {
      heard = []
      port.onmessage = ({ data }) => heard.push(data)
      port.onclose = () => heard.push('closed')
      port.postMessage(new Set([document.title]))
    }); 0`)
  }
  plain.contents.postMessage('port', null, [port1])
  transparent.contents.postMessage('port', null, [port2])
  const heard = () => transparent.run(`heard.map((data) => (data instanceof Set ? [...data][0] : data))`)
  await expect.poll(() => heard()).toEqual(['Plain'])
  plain.contents.reload()
  await expect.poll(() => heard()).toEqual(['Plain', 'closed'])
})

test('all windows share one local storage, transparent ones too', async () => {
  await plain.run(
    `localStorage.clear(); localStorage.first = 'plain'; addEventListener('storage', ({ key }) => (changed = key))`,
  )
  await expect.poll(() => transparent.run(`localStorage.getItem('first')`)).toBe('plain')
  await transparent.run(`localStorage.setItem('second', 2); delete localStorage.first`)
  await keepTrying(async () =>
    expect(await plain.run(`[{ ...localStorage }, changed]`)).toEqual([{ second: '2' }, 'first']),
  )
})

test("no message is lost or repeated when Chromium's network service dies", async () => {
  const count = 300
  const sent = Array.from({ length: count }, (_, index) => index)
  const echoed: number[] = []
  plain.contents.ipc.on('echo', (_event, index: number) => echoed.push(index))
  await plain.run(`void ipcRenderer.on('count', (_event, index) => ipcRenderer.send('echo', index))`)
  const network = ['-P', String(runtime().engine.process.pid), '-f', 'network.mojom.NetworkService']
  const service = Number(execFileSync('pgrep', network))
  for (const index of sent) {
    if (index === count / 2) process.kill(service, 'SIGKILL')
    plain.contents.send('count', index)
    await sleep(1)
  }
  await expect.poll(() => echoed).toEqual(sent)
  expect(await transparent.run(`ipcRenderer.invoke('half', 2)`)).toEqual([1, transparent.contents.id])
  plain.contents.ipc.on('at-once', (event) => (event.returnValue = 'answered'))
  expect(await plain.run(`ipcRenderer.sendSync('at-once')`)).toBe('answered')
})

test('a page that crashes reports why, and works again after a reload', async () => {
  const gone = once(plain.contents, 'render-process-gone')
  plain.contents.forcefullyCrashRenderer()
  expect(await gone).toMatchObject([{}, { reason: 'killed', exitCode: 9 }])
  expect(plain.contents.isCrashed()).toBe(true)
  await plain.window.loadFile('plain.html')
  expect(plain.contents.isCrashed()).toBe(false)
  expect(await plain.run(`ipcRenderer.invoke('half', 2)`)).toEqual([1, plain.contents.id])
})

import { EventEmitter } from 'node:events'
import { windowListChannels } from '@orvelle/lib-ipc/contracts/window-list.ts'
import { startVirtualDisplay } from '@orvelle/shell/virtual-display.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { NewWindow } from '../windows/kinds/window-steps.ts'
import { serveWindowList } from './serve-window-list.ts'

test('a read opens a new connection to the display after one that failed', async () => {
  const handlers = new Map<string, () => Promise<unknown>>()
  const ipc = Object.assign(new EventEmitter(), { handle: handlers.set.bind(handlers) })
  const window = Object.assign(new EventEmitter(), { webContents: { ipc, send() {} } })
  serveWindowList({ window } as unknown as NewWindow)
  const read = handlers.get(windowListChannels.read)!
  onTestFinished(() => void vi.unstubAllEnvs())

  vi.stubEnv('DISPLAY', ':59000')
  await expect(read()).rejects.toThrow()
  const { display, stop } = await startVirtualDisplay()
  onTestFinished(stop)
  vi.stubEnv('DISPLAY', display)
  expect(await read()).toEqual([])
  window.emit('closed')
})

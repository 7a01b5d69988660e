import { expect, onTestFinished, test, vi } from 'vitest'
import type { WindowCreationService } from '../windows/window-creation-service.ts'
import { RemoteControlProcess } from './remote-control-process.ts'

vi.mock('@orvelle/shell/electron.ts', () => ({ webContents: { getAllWebContents: () => [] } }))
vi.mock('../is-quitting.ts', () => ({ isQuitting: () => false }))
vi.mock('./serve-input.ts', () => ({ openInput: async () => ({}), serveInput: () => {} }))
vi.mock('@orvelle/lib-ipc/contracts/remote-control-telemetry.ts', () => ({ remoteControlTelemetryClient: () => ({}) }))

test('a process that dies while it replaces another is replaced too', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const crash = { reason: 'crashed', exitCode: 1 }
  const working = { whenReady: async () => {}, whenClosed: () => new Promise(() => {}) }
  const starts = [
    { ...working, whenClosed: async () => crash },
    { ...working, whenReady: () => Promise.reject(new Error('The page has crashed')) },
    working,
  ]
  const createRemoteControlProcess = vi.fn(async () => starts.shift())
  await RemoteControlProcess.start({ createRemoteControlProcess } as unknown as WindowCreationService)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(createRemoteControlProcess).toHaveBeenCalledTimes(3)
})

import { expect, test, vi } from 'vitest'
import type { ScreenService } from '../displays/screen-service.ts'
import { AppService } from './app-service.ts'

vi.mock('@orvelle/shell/electron.ts', () => ({
  app: {
    getGPUInfo: () => new Promise(() => {}),
    getAppMetrics: () => [
      { pid: process.pid, type: 'Browser', cpu: { percentCPUUsage: 1.005 }, memory: { workingSetSize: 2 } },
    ],
  },
  webContents: { getAllWebContents: () => [] },
}))

const bounds = { x: 0, y: 0, width: 1920, height: 1080 }
const primary = { displayId: 1, bounds, workArea: bounds, scaleFactor: 1.5, spaceId: -1 }
const service = new AppService({
  getCurrentDisplay: () => null,
  getPrimaryDisplay: () => primary,
} as unknown as ScreenService)

test('the GPU fields are empty if Chromium never reports its graphics hardware', async () => {
  vi.useFakeTimers()
  const asked = service.getInitialMachineState()
  await vi.advanceTimersByTimeAsync(1000)
  const state = await asked
  vi.useRealTimers()
  expect(state).toMatchObject({ glRenderer: '', machineModelName: '', display: { scaleFactor: 1.5, bounds } })
  expect(state.cpu.processors.length).toBeLessThanOrEqual(state.cpu.numCores)
  expect(state.memory.free).toBeLessThan(state.memory.total)
})

test('the metrics name the main process and sum up all processors', () => {
  const { orvelleProcessesCpu, cpuStats, orvelleTotalCpu } = service.getCpuAndMemInfo()
  expect(orvelleProcessesCpu).toMatchObject([{ name: 'main', cpu: '1.00', memory: { workingSetSize: 2000 } }])
  expect(cpuStats.idle).toBeGreaterThan(0)
  expect(orvelleTotalCpu.user).toBeCloseTo(process.cpuUsage().user / 1000, -3)
})

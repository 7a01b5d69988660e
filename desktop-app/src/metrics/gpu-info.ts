import { withTimeout } from '@orvelle/lib-base/with-timeout.ts'
import { app } from '@orvelle/shell/electron.ts'

const answerTimeMs = 1000

type Names = Record<'machineModelName' | 'machineModelVersion' | 'glRenderer' | 'glVendor' | 'glVersion', string>

export interface GpuInfo {
  names: Names
  devices: unknown[]
  /** Everything that Chromium reports, except the devices. */
  details: Record<string, unknown>
}

/** Chromium may reject the request or never reply; the result is empty then. */
export async function readGpuInfo(): Promise<GpuInfo> {
  return parseGpuInfo(await withTimeout(app.getGPUInfo('complete'), answerTimeMs).catch(() => undefined))
}

function parseGpuInfo(info: unknown): GpuInfo {
  const { gpuDevice, ...details } = recordOf(info)
  const known = { ...details, ...recordOf(details['auxAttributes']) }
  const text = (name: keyof Names) => (typeof known[name] === 'string' ? known[name] : '')
  return {
    names: {
      machineModelName: text('machineModelName'),
      machineModelVersion: text('machineModelVersion'),
      glRenderer: text('glRenderer'),
      glVendor: text('glVendor'),
      glVersion: text('glVersion'),
    },
    devices: Array.isArray(gpuDevice) ? gpuDevice : [],
    details,
  }
}

const recordOf = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null ? { ...value } : {}

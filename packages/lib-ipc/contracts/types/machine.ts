import type { Bounds } from './geometry.ts'

export interface OsInfo {
  name: string
  version?: string
  kernel_version?: string
  build?: string
}

/** Processor time by kind, in milliseconds. */
export interface CpuTimes {
  idle: number
  nice: number
  sys: number
  user: number
  irq: number
}

/** As the native module reports them. */
export interface CpuThrottlingStats {
  osSpecificDetails: { type: 'macos' | 'windows'; [detail: string]: unknown }
  [figure: string]: unknown
}

export interface CpuAndMemInfo {
  numCores: number
  cpuStats: CpuTimes
  /** The main process's own time. */
  orvelleTotalCpu: CpuTimes
  /** The caller fills this in. */
  cpuThrottling?: CpuThrottlingStats
  orvelleProcessesCpu: {
    name: string
    /** Percent, with two decimals. */
    cpu: string
    pid: number
    type: string
    memory: { peakWorkingSetSize: number; workingSetSize: number }
  }[]
  /** Over 1, 5 and 15 minutes. */
  loadAvg: number[]
}

export interface MachineState {
  machineModelName: string
  machineModelVersion: string
  glRenderer: string
  glVendor: string
  glVersion: string
  cpu: {
    numCores: number
    processors: { type: string; speed: number }[]
    topProcesses: unknown[]
    initialUtilization: number[]
  }
  /** In kilobytes. */
  memory: { free: number; total: number }
  display: { scaleFactor: number; bounds: Bounds }
}

export interface ChromiumLoggingConfig {
  enabled: boolean
  logLevel: number
  /** Verbosity by module, separated by commas. */
  vmodule: string
}

export const chromiumLoggingDefaults: Readonly<ChromiumLoggingConfig> = {
  enabled: true,
  logLevel: 1,
  vmodule: '*/webrtc/*=-2',
}

/** A newer version, as the update feed describes it. */
export interface AppUpdate {
  version: string
  /** Such as `8.12.0-stable`. */
  versionWithChannel: string
  [detail: string]: unknown
}

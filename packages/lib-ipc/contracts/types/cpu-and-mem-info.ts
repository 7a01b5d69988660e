import type { CpuThrottlingStats } from './cpu-throttling-stats.ts'
import type { CpuTimes } from './cpu-times.ts'

export interface CpuAndMemInfo {
  numCores: number
  cpuStats: CpuTimes
  /** The main process's own time. */
  orvelleTotalCpu: CpuTimes
  /** Left to the caller. */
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

import { globSync, readFileSync } from 'node:fs'

export interface CpuThrottling {
  /** How often a core was throttled by heat since boot. Absent if the system has no such counter. */
  throttleCount?: number
  osSpecificDetails: Record<string, unknown>
}

export function readCpuThrottling(): CpuThrottling {
  const counts = globSync('/sys/devices/system/cpu/cpu*/thermal_throttle/core_throttle_count').map((file) =>
    Number(readFileSync(file, 'utf8')),
  )
  const osSpecificDetails = { system: 'linux' }
  if (counts.length === 0) return { osSpecificDetails }
  return { throttleCount: counts.reduce((sum, count) => sum + count), osSpecificDetails }
}

import type { Bounds } from './bounds.ts'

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

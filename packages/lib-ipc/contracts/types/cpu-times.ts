/** Processor time by kind, in milliseconds. */
export interface CpuTimes {
  idle: number
  nice: number
  sys: number
  user: number
  irq: number
}

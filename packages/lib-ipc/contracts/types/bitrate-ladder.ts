/** Bits per second. */
export interface BitrateLadder {
  low: number
  standard: number
  high: number
  ssHigh?: number
}

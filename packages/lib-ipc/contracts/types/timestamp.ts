/** A time as the cloud's documents hold it. */
export interface Timestamp {
  seconds: number
  nanoseconds: number
}

/** Times in milliseconds. */
export interface PingResult {
  rtt: number
  trip1: number
  trip2: number
  /** The member's endpoint id. */
  user: string
  /** No echo came in time. */
  timeout?: true
}

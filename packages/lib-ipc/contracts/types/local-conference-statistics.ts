/** What one conference measures of its own connection, every few seconds. */
export interface LocalConferenceStatistics {
  /** 0 to 100. */
  connectionQuality: number
  /** Milliseconds to the bridge; absent while unknown. */
  jvbRTT?: number
  /** Percentages; absent until the first measurement. */
  packetLoss?: { total: number; download: number; upload: number }
  /** Kilobits per second. */
  bandwidth: { total: number; download: number; upload: number }
  transport: { p2p: boolean }[]
}

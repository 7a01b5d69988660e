import type { BitrateLadder } from './bitrate-ladder.ts'

/** What the cloud sets of the shared windows' video. */
export interface ScreenShareVideoConfig {
  disableSimulcast?: boolean
  p2pCodecPreference?: string[]
  jvbCodecPreference?: string[]
  codecConfig?: { vp8?: BitrateLadder; vp9?: BitrateLadder; av1?: BitrateLadder; h264?: BitrateLadder }
}

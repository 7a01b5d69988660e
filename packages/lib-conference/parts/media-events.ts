export interface MediaStreamEvent {
  /** The endpoint id. */
  avJid: string
  stream: MediaStream | null
  action: 'added' | 'removed'
  /** Whether the track is unmuted. Only set with "added". */
  enabled?: boolean
  /** Only set with "removed". */
  local?: boolean
}

export interface TrackMuteEvent {
  userId?: string
  /** Whether it is the local user's track. */
  local?: boolean
  /** The endpoint id. */
  avJid: string
  /** Whether the track is unmuted. */
  enabled: boolean
  stream: MediaStream | null
}

/** A member of the session. */
export interface SessionUser {
  isLocal: boolean
  uid: string
  /** Endpoint id in the capture conference; empty until that conference gives one. */
  jid: string
  /** Endpoint id in the audio/video conference. */
  avJid: string
  deviceId: string
  name: string | null
  photo: string | null
  /** -1 while unknown. */
  colorId: number
  micEnabled: boolean
  screenShareEnabled: 'none' | 'partial' | 'all' | 'hidden'
  numSharedWindows?: number
  version?: string
  volumeLevel: number
  seen: number
  /** Known to the session window only, like the codec. */
  videoEnabled?: boolean
  videoCodec?: string
}

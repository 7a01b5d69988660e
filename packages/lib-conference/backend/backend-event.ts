import type { AudioLevelEvent } from '@orvelle/lib-ipc/contracts/types/conference.ts'

/** The events that a conference backend emits within its own process. */
export type BackendEvents = {
  'audio-volume-changed': [level: AudioLevelEvent]
  'audio-mute-changed': [change: TrackMuteEvent]
  'video-mute-changed': [change: TrackMuteEvent]
  'video-codec-used': [use: { avJid: string; codec: string }]
  'audio-stream': [stream: MediaStreamEvent]
  'video-stream': [stream: MediaStreamEvent]
  'device-list-changed': [devices: MediaDeviceInfo[]]
  'speakers-changed': [deviceId: string | undefined]
  'camera-changed': [deviceId: string | undefined]
  'microphone-changed': [deviceId: string | undefined]
  'dominant-speaker-changed': [endpointId: string]
  'conference-setup-complete': []
  'transcription-status-changed': [isOn: boolean]
}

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
  /** The endpoint id. */
  avJid: string
  /** Whether the track is unmuted. */
  enabled: boolean
  stream: MediaStream | null
}

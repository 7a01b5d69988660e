import type { AudioLevelEvent } from '@orvelle/lib-ipc/contracts/types/conference.ts'

/** The events that a conference backend emits within its own process. */
export const BackendEvent = {
  AUDIO_VOLUME_CHANGED: 'audio-volume-changed',
  AUDIO_MUTE_CHANGED: 'audio-mute-changed',
  VIDEO_MUTE_CHANGED: 'video-mute-changed',
  VIDEO_CODEC_USED: 'video-codec-used',
  AUDIO_STREAM: 'audio-stream',
  VIDEO_STREAM: 'video-stream',
  DEVICE_LIST_CHANGED: 'device-list-changed',
  SPEAKERS_CHANGED: 'speakers-changed',
  CAMERA_CHANGED: 'camera-changed',
  MICROPHONE_CHANGE: 'microphone-changed',
  DOMINANT_SPEAKER_CHANGED: 'dominant-speaker-changed',
  CONFERENCE_SETUP_COMPLETE: 'conference-setup-complete',
  TRANSCRIPTION_STATUS_CHANGED: 'transcription-status-changed',
} as const

export type BackendEvents = {
  [BackendEvent.AUDIO_VOLUME_CHANGED]: [level: AudioLevelEvent]
  [BackendEvent.AUDIO_MUTE_CHANGED]: [change: TrackMuteEvent]
  [BackendEvent.VIDEO_MUTE_CHANGED]: [change: TrackMuteEvent]
  [BackendEvent.VIDEO_CODEC_USED]: [use: { avJid: string; codec: string }]
  [BackendEvent.AUDIO_STREAM]: [stream: MediaStreamEvent]
  [BackendEvent.VIDEO_STREAM]: [stream: MediaStreamEvent]
  [BackendEvent.DEVICE_LIST_CHANGED]: [devices: MediaDeviceInfo[]]
  [BackendEvent.SPEAKERS_CHANGED]: [deviceId: string | undefined]
  [BackendEvent.CAMERA_CHANGED]: [deviceId: string | undefined]
  [BackendEvent.MICROPHONE_CHANGE]: [deviceId: string | undefined]
  [BackendEvent.DOMINANT_SPEAKER_CHANGED]: [endpointId: string]
  [BackendEvent.CONFERENCE_SETUP_COMPLETE]: []
  [BackendEvent.TRANSCRIPTION_STATUS_CHANGED]: [isOn: boolean]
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

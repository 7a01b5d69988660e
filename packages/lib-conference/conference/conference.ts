import type { ConferenceParticipant } from '@orvelle/lib-ipc/contracts/types/conference-participant.ts'
import type { OrvelleDisplay } from '@orvelle/lib-ipc/contracts/types/orvelle-display.ts'
import type { PeerMessage } from '@orvelle/lib-ipc/contracts/types/peer-message.ts'
import type { WindowShareRequest } from '@orvelle/lib-ipc/contracts/types/window-share-request.ts'
import type { DelegatingEventEmitter } from '@orvelle/lib-ipc/rpc/delegating-event-emitter.ts'
import type { MediaStreamEvent } from '../backend/backend-event.ts'
import type { LibraryConference, MediaType, Track } from '../library/conference-library.ts'

export type ConferenceEvents = {
  'speakers-changed': [deviceId: string | undefined]
  'camera-changed': [deviceId: string | undefined]
  'microphone-changed': [deviceId: string | undefined]
  'dominant-speaker-changed': [endpointId: string]
  'transcription-status-changed': [isOn: boolean]
  /** The server has ended it; the backend then ends the session. */
  'conference-lost': [reason: string]
}

/** One conference for as long as the local user is in it. */
export declare class Conference extends DelegatingEventEmitter<ConferenceEvents> {
  readonly jitsiConference: LibraryConference
  readonly devices: UserDevices
  readonly sharing: DesktopSharing
  readonly participants: Participants
  readonly transcription: Transcription
  get isJoined(): boolean
  get isJoining(): boolean
  id(): string
  join(): Promise<void>
  leave(): Promise<void>
  sendDataChannelMessage(to: string, payload: PeerMessage): void
  notifyStreamPublishFailed(endpointId: string): void
  registerMuteChangeListener(handler: (track: Track) => void): void
  registerAudioLevelChangeListener(handler: (endpointId: string, level: number) => void): void
}

/** Microphone, camera and speakers. */
export declare class UserDevices {
  readonly speakerDeviceId: string | undefined
  useMicrophone(deviceId?: string): Promise<void>
  queueCameraRequest(deviceId?: string, muteOnAdd?: boolean): Promise<void>
  toggleLocalVideo(isEnabled: boolean): Promise<void>
  setBackgroundBlurPreference(isEnabled: boolean, muteOnAdd: boolean): Promise<void>
  useSpeakers(deviceId: string): void
  getActiveMicrophoneDeviceId(): string | undefined
  getActiveCameraDeviceId(): string | undefined
  emitInitialAVChoices(): void
  detachUserDevices(): Promise<void>
}

export declare class DesktopSharing {
  get isSharing(): boolean
  shareWindows(request: WindowShareRequest): Promise<void>
  shareDisplay(display: OrvelleDisplay, colorId: number, showBorder: boolean): Promise<void>
  unshareDisplay(): Promise<void>
  changeCapturerConfiguration(display: OrvelleDisplay): Promise<void>
}

export declare class Participants {
  getLocalUser(): ConferenceParticipant
  getCurrentParticipants(): ConferenceParticipant[]
  getTrackForUser(endpointId: string, type: MediaType): Track[]
  hasVideoTrack(endpointId: string): boolean
  getMediaStream(endpointId: string, type: MediaType): MediaStreamEvent
  desktopTrackAdded(track: Track): void
  desktopTrackRemoved(track: Track): void
  kick(endpointId: string): void
}

export declare class Transcription {
  setTranscriptionEnabled(enable: boolean): Promise<void>
  isTranscriptionEnabled(): boolean
}

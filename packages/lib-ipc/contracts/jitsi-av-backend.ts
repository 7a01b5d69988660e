import { defineService } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'
import type { ConferenceKind, ConferenceOpenParams } from './types/conference.ts'
import type { PeerMessage } from '../peer/peer-message.ts'
import type { SessionUser } from './types/session.ts'

/** The audio/video conference, which also carries most messages between members. */
export interface JitsiAVBackend {
  isAudioOn(participantId: string): Promise<boolean>
  muteAudio(): Promise<void>
  open(orvelleId: string, params: ConferenceOpenParams, muteMicOnJoin?: boolean): Promise<void>
  setUserName(name: string): Promise<void>
  unmuteAudio(): Promise<void>
  getShard(): Promise<string>
  leave(): Promise<void>
  send(message: PeerMessage, user: SessionUser): Promise<void>
  broadcast(message: PeerMessage): Promise<void>
  /** Sends the samples on the given IPC channel. Returns false if there is no conference. */
  subscribeToLocalStats(kind: ConferenceKind, channel: string, webContentsId: number): Promise<boolean>
  subscribeToRemoteStats(kind: ConferenceKind, channel: string, webContentsId: number): Promise<boolean>
  unsubscribeFromStats(kind: ConferenceKind, channel: string, webContentsId: number): Promise<void>
  setUseBackgroundBlurring(isOn: boolean): Promise<void>
  breakJvbDataChannel(): Promise<void>
  enableTranscription(): Promise<void>
  disableTranscription(): Promise<void>
  isTranscriptionEnabled(): Promise<boolean>
}

export const jitsiAVBackend = defineService<JitsiAVBackend>('jitsiAVBackend', {
  isAudioOn: 'function',
  muteAudio: 'function',
  open: 'function',
  setUserName: 'function',
  unmuteAudio: 'function',
  getShard: 'function',
  leave: 'function',
  send: 'function',
  broadcast: 'function',
  subscribeToLocalStats: 'function',
  subscribeToRemoteStats: 'function',
  unsubscribeFromStats: 'function',
  setUseBackgroundBlurring: 'function',
  breakJvbDataChannel: 'function',
  enableTranscription: 'function',
  disableTranscription: 'function',
  isTranscriptionEnabled: 'function',
})

export const jitsiAVBackendClient = windowHosted(jitsiAVBackend, 'gallery', { timeoutMs: 30_000, unlimited: ['open'] })

import type { Main } from '@orvelle/lib-ipc/contracts/main.ts'
import type { BackendRole } from '@orvelle/lib-ipc/contracts/types/conference.ts'
import type { Client } from '@orvelle/lib-ipc/rpc/create-proxy.ts'
import type { ConferenceLibrary, LibraryConference } from '../library/conference-library.ts'
import type { MediaEffects } from './media-effects.ts'

export type ConferenceEvents = {
  'speakers-changed': [deviceId: string | undefined]
  'camera-changed': [deviceId: string | undefined]
  'microphone-changed': [deviceId: string | undefined]
  'dominant-speaker-changed': [endpointId: string]
  'transcription-status-changed': [isOn: boolean]
  /** The server has ended the conference; the backend then ends the session. */
  'conference-lost': [reason: string]
}

export interface ConferenceSetup {
  library: ConferenceLibrary
  jitsiConference: LibraryConference
  /** The service to which received messages are delivered. */
  mainWebContentsProxy: Client<Main> | undefined
  roomName: string
  /** The local tracks to create when joining. */
  devices: ('audio' | 'desktop')[]
  role: BackendRole
  useNoiseReduction: boolean
  useBackgroundBlurring: boolean
  effects?: MediaEffects
}

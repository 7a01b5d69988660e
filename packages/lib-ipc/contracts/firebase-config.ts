import { defineService } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'
import type { LoginMethod, UserProfile } from './types/accounts.ts'
import type { OrvelleRecord } from './types/rooms.ts'
import type { ScreenShareVideoConfig, VideoServerConfig, VideoServerRecord } from './types/video-servers.ts'

/** The remote configuration, which the cloud stores. */
export interface FirebaseConfig {
  setCustomDataChannelProtocol(protocol: string): Promise<void>
  setOverrides(overrides: { videoServerUrl?: string }): Promise<void>
  getVideoServerConfig(user: UserProfile, orvelle: OrvelleRecord, releaseChannel: string): Promise<VideoServerConfig>
  getVideoServers(): Promise<VideoServerRecord[]>
  getDataChannelProtocol(): Promise<string>
  /** Returns whether fetched values were activated. */
  initializeRemoteConfig(): Promise<boolean>
  getConfigOverrides(): Promise<{ videoServerUrl?: string }>
  getUseFocusMode2024(uid: string): Promise<boolean>
  getRemoteConfigNumber(key: string): Promise<number>
  getRemoteConfigObject(key: string): Promise<unknown>
  getRemoteConfigBool(key: string): Promise<boolean>
  getLoginMethodForEmail(email: string): Promise<LoginMethod>
  getUseRemoteControlV2(uid: string): Promise<boolean>
  inlineControlsAreEnabled(uid: string): Promise<boolean>
  screenShareVideoConfig(): Promise<ScreenShareVideoConfig>
  fetchTheLatestConfig(): Promise<void>
  /** Returns every key with its value, one per line. */
  toDebugString(): Promise<string>
}

export const firebaseConfig = defineService<FirebaseConfig>('firebase-config', {
  setCustomDataChannelProtocol: 'function',
  setOverrides: 'function',
  getVideoServerConfig: 'function',
  getVideoServers: 'function',
  getDataChannelProtocol: 'function',
  initializeRemoteConfig: 'function',
  getConfigOverrides: 'function',
  getUseFocusMode2024: 'function',
  getRemoteConfigNumber: 'function',
  getRemoteConfigObject: 'function',
  getRemoteConfigBool: 'function',
  getLoginMethodForEmail: 'function',
  getUseRemoteControlV2: 'function',
  inlineControlsAreEnabled: 'function',
  screenShareVideoConfig: 'function',
  fetchTheLatestConfig: 'function',
  toDebugString: 'function',
})

export const firebaseConfigClient = windowHosted(firebaseConfig, 'db')

import { type Api, call, service } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'
import type { LoginMethod, UserProfile } from './types/accounts.ts'
import type { OrvelleRecord } from './types/rooms.ts'
import type { ScreenShareVideoConfig, VideoServerConfig, VideoServerRecord } from './types/video-servers.ts'

/** The remote configuration, which the cloud stores. */
export const firebaseConfig = service('firebase-config', {
  setOverrides: call<(overrides: { videoServerUrl?: string }) => Promise<void>>(),
  getVideoServerConfig:
    call<(user: UserProfile, orvelle: OrvelleRecord, releaseChannel: string) => Promise<VideoServerConfig>>(),
  getVideoServers: call<() => Promise<VideoServerRecord[]>>(),
  getConfigOverrides: call<() => Promise<{ videoServerUrl?: string }>>(),
  getUseFocusMode2024: call<(uid: string) => Promise<boolean>>(),
  getRemoteConfigNumber: call<(key: string) => Promise<number>>(),
  inlineControlsAreEnabled: call<(uid: string) => Promise<boolean>>(),
  screenShareVideoConfig: call<() => Promise<ScreenShareVideoConfig>>(),
  fetchTheLatestConfig: call<() => Promise<void>>(),
  /** Returns every key with its value, one per line. */
  toDebugString: call<() => Promise<string>>(),

  // Served, but not called by any other process.
  setCustomDataChannelProtocol: call<(protocol: string) => Promise<void>>(),
  getDataChannelProtocol: call<() => Promise<string>>(),
  /** Returns whether fetched values were activated. */
  initializeRemoteConfig: call<() => Promise<boolean>>(),
  getRemoteConfigObject: call<(key: string) => Promise<unknown>>(),
  getRemoteConfigBool: call<(key: string) => Promise<boolean>>(),
  getLoginMethodForEmail: call<(email: string) => Promise<LoginMethod>>(),
  getUseRemoteControlV2: call<(uid: string) => Promise<boolean>>(),
})
export type FirebaseConfig = Api<typeof firebaseConfig>

export const firebaseConfigClient = windowHosted(firebaseConfig, 'db')

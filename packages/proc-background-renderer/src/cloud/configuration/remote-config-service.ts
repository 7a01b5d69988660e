import type { FirebaseConfig } from '@orvelle/lib-ipc/contracts/firebase-config.ts'
import type { LoginMethod, UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import type { OrvelleRecord } from '@orvelle/lib-ipc/contracts/types/rooms.ts'
import type {
  ScreenShareVideoConfig,
  VideoServerConfig,
  VideoServerRecord,
} from '@orvelle/lib-ipc/contracts/types/video-servers.ts'
import { isRetryableHttpStatus } from '@orvelle/lib-ipc/helpers/is-retryable-http-status.ts'
import { isJoinError, JoinError } from '@orvelle/lib-ipc/helpers/join-error.ts'
import { retryWithBackoff } from '@orvelle/lib-ipc/helpers/retry.ts'
import { addBreadcrumb, reportException } from '@orvelle/lib-ipc/logging/error-report-client.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import type { Hosted } from '@orvelle/lib-ipc/rpc/register-proxy.ts'
import { getDoc, getDocs } from 'firebase/firestore'
import { auth } from '../firebase-app.ts'
import { cloudFunctionError } from '../functions/cloud-function-error.ts'
import { callAuthenticatedCloudFunction, callCloudFunction } from '../functions/cloud-functions.ts'
import { collectionAt, documentAt } from '../stored.ts'
import { remoteConfigDefaults } from './remote-config-defaults.ts'

const logger = rootLogger.namespace(['db', 'config'])

/** The remote configuration, which applies to all users or to listed ones. */
export class RemoteConfigService implements Hosted<FirebaseConfig> {
  #overrides: { videoServerUrl?: string } = {}
  #customDataChannelProtocol?: string

  async initializeRemoteConfig(): Promise<boolean> {
    return (await remoteValues()).fetchValues()
  }

  async fetchTheLatestConfig(): Promise<void> {
    await (await remoteValues()).fetchValues()
  }

  async getRemoteConfigNumber(key: string): Promise<number> {
    return (await remoteValues()).valueOf(key).asNumber()
  }

  async getRemoteConfigBool(key: string): Promise<boolean> {
    return (await remoteValues()).valueOf(key).asBoolean()
  }

  /** Returns the key's default if the cloud's value can't be parsed. */
  async getRemoteConfigObject(key: string): Promise<unknown> {
    const text = (await remoteValues()).valueOf(key).asString()
    try {
      return JSON.parse(text)
    } catch (error) {
      logger.report('Error getting remote config object value', error, { key })
      const standard = new Map<string, unknown>(Object.entries(remoteConfigDefaults)).get(key)
      return JSON.parse(String(standard)) as unknown
    }
  }

  getUseFocusMode2024(uid: string): Promise<boolean> {
    return this.#isAmong('focusMode2024', uid)
  }

  getUseRemoteControlV2(uid: string): Promise<boolean> {
    return this.#isAmong('useRemoteControlV2', uid)
  }

  /** The feature has been rolled out to all users. */
  inlineControlsAreEnabled(_uid: string): boolean {
    return true
  }

  async screenShareVideoConfig(): Promise<ScreenShareVideoConfig> {
    return (await this.getRemoteConfigObject('screenShareVideoConfig')) as ScreenShareVideoConfig
  }

  async toDebugString(): Promise<string> {
    const values = Object.entries((await remoteValues()).allValues())
    return values.map(([key, value]) => `${key} = ${value.asString()}`).join('\n')
  }

  setOverrides(overrides: { videoServerUrl?: string }): void {
    this.#overrides = overrides
  }

  getConfigOverrides(): { videoServerUrl?: string } {
    return { videoServerUrl: this.#overrides.videoServerUrl }
  }

  setCustomDataChannelProtocol(protocol: string): void {
    this.#customDataChannelProtocol = protocol
  }

  async getDataChannelProtocol(): Promise<string> {
    if (this.#customDataChannelProtocol) return this.#customDataChannelProtocol
    try {
      const stored = await getDoc(documentAt<{ value?: string }>('config', 'data-channel-protocol'))
      return stored.data()?.value ?? 'websocket'
    } catch (error) {
      logger.report('Error fetching data-channel-protocol config value', error)
      return 'websocket'
    }
  }

  async getVideoServers(): Promise<VideoServerRecord[]> {
    try {
      const { docs } = await getDocs(collectionAt<Omit<VideoServerRecord, 'id'>>('video-servers'))
      return docs.map((server) => ({ ...server.data(), id: server.id }))
    } catch (error) {
      logger.report('Error fetching video-servers Firebase data', error)
      throw error
    }
  }

  /** Returns the servers and credentials for the room's conferences. The signal ends the request. */
  async getVideoServerConfig(
    user: UserProfile,
    { id }: OrvelleRecord,
    channel: string,
    signal?: AbortSignal,
  ): Promise<VideoServerConfig> {
    const { videoServerUrl } = this.#overrides
    const query = {
      'orvelle-id': id,
      'room-name': id,
      channel,
      ...(videoServerUrl && { 'server-url': videoServerUrl }),
    }
    const taskName = 'CloudFunctions.getVideoServerConfig'
    const ask = async () => {
      if (auth.currentUser?.uid !== user.uid) throw new JoinError('You have been signed out. Please sign in again.')
      const answer = await callAuthenticatedCloudFunction('getVideoServerConfig2', user, { query, signal })
      const { ok, status, statusText } = answer
      if (!ok) logger.warn(`${taskName} failed`, { status, statusText })
      return answer
    }
    const answer = await retryWithBackoff(ask, (given) => !isRetryableHttpStatus(given), {
      numAttempts: 3,
      taskName,
      isFinal: (error) => isJoinError(error) || signal?.aborted === true,
    })
    if (!answer.ok) {
      const error = await cloudFunctionError(answer)
      logger.report('Unable to retrieve video server configuration', error)
      throw new JoinError(error.message, { cause: error })
    }
    const config = (await answer.json()) as VideoServerConfig
    return videoServerUrl ? { ...config, url: videoServerUrl } : config
  }

  /** Never rejects: falls back to a password, which most accounts have. */
  async getLoginMethodForEmail(email: string): Promise<LoginMethod> {
    try {
      addBreadcrumb('Fetching login method')
      const answer = await callCloudFunction('getLoginMethodForEmail', { query: { email } })
      if (!answer.ok) throw await cloudFunctionError(answer)
      return (await answer.json()) as LoginMethod
    } catch (error) {
      addBreadcrumb('Error fetching login method')
      reportException(error)
      logger.error('Error fetching login method', { error: String(error) })
      return { type: 'password' }
    }
  }

  /** Whether the flag lists the user or "*". */
  async #isAmong(name: string, uid: string): Promise<boolean> {
    const flag = (await this.getRemoteConfigObject(name)) as { uid: string[] }
    logger.debug('Checking uid-based flag', { name, uid, flag: JSON.stringify(flag) })
    return flag.uid.includes('*') || flag.uid.includes(uid)
  }
}

/** Loaded on first use, so that it doesn't delay the start of the application. */
const remoteValues = () => import('./remote-values.ts')

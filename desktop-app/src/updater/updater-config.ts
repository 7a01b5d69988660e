import { installation } from '@orvelle/lib-ipc/settings/installation.ts'
import { readConfigFile, sharedFile } from '../read-config-file.ts'
import { updaterLogger } from './updater-logger.ts'

/** What an administrator decides about the updates of this installation. */
export interface UpdaterConfig {
  /** False switches checks and downloads off. */
  allowUpdates: boolean
  updateServerUrl: string
  /** Where users get updates that are managed elsewhere; empty if updates aren't managed. */
  managedUpdateUrl: string
  /** Windows are captured in their full resolution with and without it. */
  enableRetinaCapturing?: boolean
}

const file = sharedFile('custom-config.json')

export function readUpdaterConfig(): UpdaterConfig {
  const { updateServerUrl } = installation().settings
  const defaults = { allowUpdates: true, updateServerUrl, managedUpdateUrl: '', enableRetinaCapturing: false }
  try {
    const config = readConfigFile(file, defaults)
    if (config) updaterLogger.info('Found custom updater config', { ...config })
    else updaterLogger.info('Custom updater config does not exist. Using defaults.')
    if (config?.enableRetinaCapturing) updaterLogger.info('Retina capturing is forced.')
    return config ?? defaults
  } catch (error) {
    updaterLogger.report('Failed to read custom updater config. Falling back to defaults.', error, {}, 'warn')
    return defaults
  }
}

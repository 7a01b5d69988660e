import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { installation } from '@orvelle/lib-ipc/settings/installation.ts'
import { findHiddenDomain } from './find-hidden-domain.ts'

const logger = rootLogger.namespace('config-js')

export interface DeploymentConfig {
  /** The domain of recorders and transcribers, which don't count as members. */
  hiddenDomain: string
}

export async function loadConfigJs(url: string): Promise<DeploymentConfig> {
  let hiddenDomain: string | undefined
  try {
    const response = await fetch(url)
    hiddenDomain = findHiddenDomain(await response.text())
  } catch (error) {
    logger.report(`Unable to load Jitsi config.js: ${error}`, error)
    throw error
  }
  if (hiddenDomain === undefined) {
    logger.report("Failed to parse 'hiddenDomain' property of config.js")
  }
  return { hiddenDomain: hiddenDomain ?? installation().settings.conferenceHiddenDomain }
}

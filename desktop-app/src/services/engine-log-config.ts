import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { type ChromiumLoggingConfig, chromiumLoggingDefaults } from '@orvelle/lib-ipc/contracts/types/machine.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { app } from '@orvelle/shell/electron.ts'
import { readConfigFile } from '../read-config-file.ts'

const logger = rootLogger.namespace('chromium-logging')

// Resolved before "--user-data-dir=" changes the folder, so all instances share the file.
const file = path.join(app.getPath('userData'), 'chromium-log-config.json')

/** Returns the settings for Chromium's own log. */
export function readEngineLogConfig(): ChromiumLoggingConfig {
  try {
    return readConfigFile(file, chromiumLoggingDefaults) ?? chromiumLoggingDefaults
  } catch (error) {
    logger.report('Failed to parse Chromium logging config', error)
    return chromiumLoggingDefaults
  }
}

/** Takes effect at the next start. */
export function saveEngineLogConfig(config: ChromiumLoggingConfig): void {
  writeFileSync(file, JSON.stringify(config))
}

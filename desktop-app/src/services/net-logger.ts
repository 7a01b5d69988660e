import fs from 'node:fs'
import path from 'node:path'
import type { NetLoggerService } from '@orvelle/lib-ipc/contracts/net-logger-service.ts'
import { logsFolder } from '@orvelle/lib-ipc/logging/logs-folder.ts'
import type { NetLog } from 'electron'

interface NetLoggerOptions {
  netLog: Pick<NetLog, 'startLogging' | 'stopLogging'>
  userDataFolder: string
}

/** Records the network events of all pages into "netlog.json" when the user has switched that on. */
export class NetLogger implements NetLoggerService {
  readonly #netLog
  readonly #settingsFile: string
  readonly #logFile = path.join(logsFolder(), 'netlog.json')
  #settings: Record<string, unknown> | undefined
  #isRunning = false

  constructor({ netLog, userDataFolder }: NetLoggerOptions) {
    this.#netLog = netLog
    this.#settingsFile = path.join(userDataFolder, 'orvelle-main-settings.json')
  }

  async start(): Promise<void> {
    if (await this.isNetLoggingEnabled()) await this.startNetLogging()
  }

  async isNetLoggingEnabled(): Promise<boolean> {
    return this.#readSettings().netLoggingEnabled === true
  }

  async setNetLoggingEnabled(isEnabled: boolean): Promise<void> {
    const settings = { ...this.#readSettings(), netLoggingEnabled: isEnabled }
    fs.writeFileSync(this.#settingsFile, JSON.stringify(settings))
    this.#settings = settings
    void (isEnabled ? this.startNetLogging() : this.stopNetLogging())
  }

  async getNetLoggerFile(): Promise<string> {
    return this.#logFile
  }

  async startNetLogging(): Promise<void> {
    if (this.#isRunning) return
    this.#isRunning = true
    console.log(`[NetLogger] Logging net requests to ${this.#logFile}`)
    try {
      // Logged URLs can contain tokens, so the file is made private before anything is written to it.
      fs.mkdirSync(path.dirname(this.#logFile), { recursive: true })
      fs.writeFileSync(this.#logFile, '')
      fs.chmodSync(this.#logFile, 0o600)
      await this.#netLog.startLogging(this.#logFile, { captureMode: 'default' })
    } catch (error) {
      console.error('Error starting net logging', error)
      this.#isRunning = false
    }
  }

  async stopNetLogging(): Promise<void> {
    if (!this.#isRunning) return
    this.#isRunning = false
    console.log('[NetLogger] Stop logging')
    try {
      await this.#netLog.stopLogging()
    } catch (error) {
      console.error('Error stopping net logging', error)
    }
  }

  #readSettings(): Record<string, unknown> {
    this.#settings ??= parseSettings(this.#settingsFile)
    return this.#settings
  }
}

function parseSettings(file: string): Record<string, unknown> {
  try {
    const settings: unknown = JSON.parse(fs.readFileSync(file, 'utf8'))
    return typeof settings === 'object' && settings !== null && !Array.isArray(settings) ? { ...settings } : {}
  } catch {
    // The file is missing or corrupt; the next change rewrites it.
    return {}
  }
}

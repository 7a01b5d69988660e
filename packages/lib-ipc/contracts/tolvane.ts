import type { LogRecord } from '../logging/log-record.ts'
import { defineService } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'

/** Sends logs and metrics to the log intake. */
export interface Tolvane {
  /** A record's context is the part that is to be uploaded. */
  uploadLog(...records: LogRecord[]): Promise<void>
  sendMetric(eventName: string, attributes: Record<string, unknown>): Promise<void>
  /** Resolves with the number of lines once the intake has accepted them. Each goes with the given context. */
  sendLogsFromLogFiles(context: Record<string, unknown>): Promise<number>
  setUserId(uid: string): Promise<void>
  unsetUserId(): Promise<void>
  setOrvelleId(orvelleId: string): Promise<void>
  unsetOrvelleId(): Promise<void>
}

export const tolvane = defineService<Tolvane>('tolvane', {
  uploadLog: 'function',
  sendMetric: 'function',
  sendLogsFromLogFiles: 'function',
  setUserId: 'function',
  unsetUserId: 'function',
  setOrvelleId: 'function',
  unsetOrvelleId: 'function',
})

export const tolvaneClient = windowHosted(tolvane, 'main', {
  missingWindow: 'Cannot create Tolvane IPC client. Missing web contents ID for `main`.',
})

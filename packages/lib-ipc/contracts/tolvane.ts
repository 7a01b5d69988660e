import type { LogRecord } from '../logging/log-record.ts'
import { type Api, call, service } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'

/** Sends logs and metrics to the log intake. */
export const tolvane = service('tolvane', {
  /** A record's context is the part that is to be uploaded. */
  uploadLog: call<(...records: LogRecord[]) => Promise<void>>(),
  sendMetric: call<(eventName: string, attributes: Record<string, unknown>) => Promise<void>>(),
  /** Resolves with the number of lines once the intake has accepted them. Each goes with the given context. */
  sendLogsFromLogFiles: call<(context: Record<string, unknown>) => Promise<number>>(),
  setUserId: call<(uid: string) => Promise<void>>(),
  unsetUserId: call<() => Promise<void>>(),

  // Served, but not called by any other process.
  setOrvelleId: call<(orvelleId: string) => Promise<void>>(),
  unsetOrvelleId: call<() => Promise<void>>(),
})
export type Tolvane = Api<typeof tolvane>

export const tolvaneClient = windowHosted(tolvane, 'main', {
  missingWindow: 'Cannot create Tolvane IPC client. Missing web contents ID for `main`.',
})

import { call, service } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'

export const remoteControlTelemetry = service('remote-control-telemetry', {
  /** Uploads the log records that the remote-control process has buffered. */
  enableTolvaneLogging: call<() => Promise<void>>(),
})

export const remoteControlTelemetryClient = windowHosted(remoteControlTelemetry, 'remote-control', {
  missingWindow: "Cannot create IPC client. Missing webcontents ID for 'remote-control'.",
})

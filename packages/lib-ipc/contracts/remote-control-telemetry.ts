import { defineService } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'

export interface RemoteControlTelemetry {
  /** Uploads the log records that the remote-control process has buffered. */
  enableTolvaneLogging(): Promise<void>
}

export const remoteControlTelemetry = defineService<RemoteControlTelemetry>('remote-control-telemetry', {
  enableTolvaneLogging: 'function',
})

export const remoteControlTelemetryClient = windowHosted(remoteControlTelemetry, 'remote-control', {
  missingWindow: "Cannot create IPC client. Missing webcontents ID for 'remote-control'.",
})

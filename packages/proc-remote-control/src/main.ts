import { remoteControlTelemetry } from '@orvelle/lib-ipc/contracts/remote-control-telemetry.ts'
import { IpcLogUploader } from '@orvelle/lib-ipc/logging/ipc-log-uploader.ts'
import { errorTrackingKey } from '@orvelle/lib-ipc/logging/log-record.ts'
import { uploadBuffer } from '@orvelle/lib-ipc/logging/log-pipeline.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { registerProxy } from '@orvelle/lib-ipc/rpc/register-proxy.ts'
import { sendIpcReady } from '@orvelle/lib-ipc/rpc/send-ipc-ready.ts'

const logger = rootLogger.namespace('remote-control').namespace('startup')

try {
  registerProxy(remoteControlTelemetry, { enableTolvaneLogging: () => uploadBuffer.release(new IpcLogUploader()) })
  sendIpcReady()
} catch (error) {
  logger.error('Failed to initialize remote control process', { [errorTrackingKey]: error })
}

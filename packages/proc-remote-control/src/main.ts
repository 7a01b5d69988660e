import { inputDelays } from '@orvelle/lib-ipc/contracts/input-delays.ts'
import { nativeInput } from '@orvelle/lib-ipc/contracts/native-input.ts'
import { orvelleNativeRemoteControl } from '@orvelle/lib-ipc/contracts/orvelle-native-remote-control.ts'
import { remoteControlTelemetry } from '@orvelle/lib-ipc/contracts/remote-control-telemetry.ts'
import { userPointer } from '@orvelle/lib-ipc/contracts/user-pointer.ts'
import { startLogUpload } from '@orvelle/lib-ipc/helpers/start-log-upload.ts'
import { logUncaughtErrors } from '@orvelle/lib-ipc/logging/log-uncaught-errors.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { createProxy } from '@orvelle/lib-ipc/rpc/create-proxy.ts'
import { registerProxy } from '@orvelle/lib-ipc/rpc/register-proxy.ts'
import { sendIpcReady } from '@orvelle/lib-ipc/rpc/send-ipc-ready.ts'
import { remoteControlService } from './remote-control-service.ts'

const logger = rootLogger.namespace('remote-control').namespace('startup')

logUncaughtErrors()
try {
  registerProxy(remoteControlTelemetry, { enableTolvaneLogging: startLogUpload })
  const input = createProxy(nativeInput)
  registerProxy(userPointer, input)
  registerProxy(inputDelays, input)
  registerProxy(orvelleNativeRemoteControl, remoteControlService(input))
  sendIpcReady()
} catch (error) {
  logger.report('Failed to initialize remote control process', error)
}

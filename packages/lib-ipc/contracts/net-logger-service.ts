import { type Api, call, service } from '../rpc/service-descriptor.ts'

export const netLoggerService = service('net-logger-service', {
  isNetLoggingEnabled: call<() => Promise<boolean>>(),
  setNetLoggingEnabled: call<(isEnabled: boolean) => Promise<void>>(),
  /** Returns the full path. */
  getNetLoggerFile: call<() => Promise<string>>(),
})
export type NetLoggerService = Api<typeof netLoggerService>

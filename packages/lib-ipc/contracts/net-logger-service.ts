import { defineService } from '../rpc/service-descriptor.ts'

export interface NetLoggerService {
  isNetLoggingEnabled(): Promise<boolean>
  setNetLoggingEnabled(isEnabled: boolean): Promise<void>
  /** Returns the full path. */
  getNetLoggerFile(): Promise<string>
}

export const netLoggerService = defineService<NetLoggerService>('net-logger-service', {
  isNetLoggingEnabled: 'function',
  setNetLoggingEnabled: 'function',
  getNetLoggerFile: 'function',
})

import type { Emits } from '@orvelle/lib-base/emitter.ts'
import type { ProcessMetric } from 'electron'
import { defineService, eventFunctions } from '../rpc/service-descriptor.ts'
import type { ChromiumLoggingConfig } from './types/machine.ts'

export interface DesktopAppService extends Emits<{ 'app-browser-window-focus': []; 'before-quit': [] }> {
  relaunch(): Promise<void>
  /** With `force` the application exits at once, without the quit sequence. */
  quit(force?: boolean): Promise<void>
  quitAndRelaunch(): Promise<void>
  getClipboardText(): Promise<string>
  writeClipboardText(text: string): Promise<void>
  /** Bounces the dock icon until the application has the focus. */
  bounce(): Promise<void>
  hide(): Promise<void>
  getAppMetrics(): Promise<ProcessMetric[]>
  /** Returns one HTML table row per process. */
  getProcessMetricTable(): Promise<string[]>
  saveChromiumLoggingConfig(config: ChromiumLoggingConfig): Promise<void>
  readChromiumLoggingConfig(): Promise<ChromiumLoggingConfig>
}

export const desktopAppService = defineService<DesktopAppService>('desktop-app-service', {
  relaunch: 'function',
  quit: 'function',
  quitAndRelaunch: 'function',
  getClipboardText: 'function',
  writeClipboardText: 'function',
  bounce: 'function',
  hide: 'function',
  getAppMetrics: 'function',
  getProcessMetricTable: 'function',
  ...eventFunctions,
  saveChromiumLoggingConfig: 'function',
  readChromiumLoggingConfig: 'function',
})

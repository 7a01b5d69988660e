import type { ProcessMetric } from 'electron'
import { type Api, call, events, service } from '../rpc/service-descriptor.ts'
import type { ChromiumLoggingConfig } from './types/machine.ts'

export const desktopAppService = service('desktop-app-service', {
  ...events<{ 'app-browser-window-focus': []; 'before-quit': [] }>(),
  /** With `force` the application exits at once, without the quit sequence. */
  quit: call<(force?: boolean) => Promise<void>>(),
  quitAndRelaunch: call<() => Promise<void>>(),
  getClipboardText: call<() => Promise<string>>(),
  writeClipboardText: call<(text: string) => Promise<void>>(),
  /** Bounces the dock icon until the application has the focus. */
  bounce: call<() => Promise<void>>(),
  hide: call<() => Promise<void>>(),
  /** Returns one HTML table row per process. */
  getProcessMetricTable: call<() => Promise<string[]>>(),
  saveChromiumLoggingConfig: call<(config: ChromiumLoggingConfig) => Promise<void>>(),
  readChromiumLoggingConfig: call<() => Promise<ChromiumLoggingConfig>>(),

  // Served, but not called by any other process.
  relaunch: call<() => Promise<void>>(),
  getAppMetrics: call<() => Promise<ProcessMetric[]>>(),
})
export type DesktopAppService = Api<typeof desktopAppService>

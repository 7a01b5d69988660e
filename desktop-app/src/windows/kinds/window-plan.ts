import type { WindowCreationOptions } from '@orvelle/lib-ipc/contracts/types/windows.ts'
import type { BrowserWindowConstructorOptions } from 'electron'
import type { WindowStep } from './window-steps.ts'

/** Describes one kind of window: its page, its settings and the steps before and after the load. */
export interface WindowPlan {
  /** The page's package, `packages/proc-PAGE`. */
  page: string
  /** The options that the caller may set; all others are ignored. */
  options: (keyof WindowCreationOptions)[]
  /** The required options, each with the error message for when it is missing. */
  required?: Partial<Record<keyof WindowCreationOptions, string>>
  /** The constructor options; the caller's bounds and zoom are added to them. */
  settings: (options: WindowCreationOptions) => BrowserWindowConstructorOptions
  beforeLoad?: WindowStep[]
  afterLoad?: WindowStep[]
}

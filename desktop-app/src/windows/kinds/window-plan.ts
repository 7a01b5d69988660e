import type { BrowserWindowConstructorOptions } from 'electron'
import type { WindowCreationOptions } from '@orvelle/lib-ipc/contracts/types/windows.ts'
import type { WindowStep } from './window-steps.ts'

/** What one kind of window is: its page, its settings and what happens around the load. */
export interface WindowPlan {
  /** The page's package, `packages/proc-PAGE`. */
  page: string
  /** What the opener decides; its other options are ignored. */
  options: (keyof WindowCreationOptions)[]
  /** Options without which no window is made, each with the error's text. */
  required?: Partial<Record<keyof WindowCreationOptions, string>>
  /** How the window is made; the opener's bounds and zoom come on top. */
  settings: (options: WindowCreationOptions) => BrowserWindowConstructorOptions
  beforeLoad?: WindowStep[]
  afterLoad?: WindowStep[]
}

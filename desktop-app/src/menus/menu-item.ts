import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import type { MenuItemConstructorOptions } from 'electron'

const logger = rootLogger.namespace('menu')

export type MenuTemplate = MenuItemConstructorOptions[]

export const separator = { type: 'separator' } as const

interface ItemOptions {
  accelerator?: string
  /** What the log says when the click fails. Logs can leave the machine, so it never names a room. */
  failure?: string
}

/** Creates an item that calls a service. A failure, such as a closed host window, is logged. */
export function menuItem(
  label: string,
  onClick: () => Promise<unknown>,
  { accelerator, failure = `"${label}" had no effect` }: ItemOptions = {},
): MenuTemplate[number] {
  const click = async () => {
    try {
      await onClick()
    } catch (error) {
      logger.report(`${failure}: ${error}`, error)
    }
  }
  return { label: label.replaceAll('&', '&&'), accelerator, click: () => void click() }
}

import type { MenuItemConstructorOptions } from 'electron'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'

const logger = rootLogger.namespace('menu')

export type MenuTemplate = MenuItemConstructorOptions[]

export const separator = { type: 'separator' } as const

/** Creates an item that calls a service. A failure, such as a closed host window, is logged. */
export function menuItem(label: string, onClick: () => Promise<unknown>, accelerator?: string): MenuTemplate[number] {
  const click = async () => {
    try {
      await onClick()
    } catch (error) {
      logger.report(`"${label}" had no effect`, error)
    }
  }
  return { label: label.replaceAll('&', '&&'), accelerator, click: () => void click() }
}

import { desktop, frontend } from './clients.ts'
import { logger } from './logger.ts'

export function showErrorBox(title: string, content: string): void {
  logger.warnIfFails('Failed to show an error box', () => desktop.showErrorBox({ title, content }))
}

export function closeDialog(): void {
  logger.warnIfFails('Failed to close the dialog', () => frontend().closeDialog())
}

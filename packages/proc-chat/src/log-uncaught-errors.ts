import { logger } from './logger.ts'

/**
 * Logs what no code of the page has caught. An error's message can quote the text that it is about, and that may be part
 * of the conversation, so the log gets only the error's name and where in the code it arose.
 */
export function logUncaughtErrors(): void {
  addEventListener('error', ({ error }) => {
    // Chromium reports notices in the same way, such as that a ResizeObserver needs another round. They carry no error.
    if (error) logger.error(`[CHAT] Uncaught error: ${nameAndPlaces(error)}`)
  })
  addEventListener('unhandledrejection', ({ reason }) =>
    logger.error(`[CHAT] Unhandled promise rejection: ${nameAndPlaces(reason)}`),
  )
}

function nameAndPlaces(error: unknown): string {
  if (!(error instanceof Error)) return typeof error
  const places = error.stack?.match(/^ +at .*:\d+:\d+\)?$/gm) ?? []
  return [error.name, ...places].join('\n')
}

import { logger } from './logger.ts'

/**
 * How this page logs what no code has caught. An error's message can quote the text that it is about, and that may be
 * part of the conversation, so the log gets only the error's name and where in the code it arose.
 */
export const uncaughtErrors = { log: (text: string) => logger.error(`[CHAT] ${text}`), describe: nameAndPlaces }

function nameAndPlaces(error: unknown): string {
  if (!(error instanceof Error)) return typeof error
  const places = error.stack?.match(/^ +at .*:\d+:\d+\)?$/gm) ?? []
  return [error.name, ...places].join('\n')
}

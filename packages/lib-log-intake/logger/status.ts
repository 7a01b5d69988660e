import type { ConsoleMethod } from '../core/display.ts'

/** From the lowest priority to the highest. */
export const StatusType = {
  ok: 'ok',
  debug: 'debug',
  info: 'info',
  notice: 'notice',
  warn: 'warn',
  error: 'error',
  critical: 'critical',
  alert: 'alert',
  emerg: 'emerg',
} as const
export type StatusType = keyof typeof StatusType

const byPriority = Object.values(StatusType)

export const isAtLeast = (status: StatusType, level: StatusType): boolean =>
  byPriority.indexOf(status) >= byPriority.indexOf(level)

export function consoleMethodOf(status: StatusType): ConsoleMethod {
  if (isAtLeast(status, 'error')) return 'error'
  if (status === 'warn') return 'warn'
  return isAtLeast(status, 'info') ? 'info' : 'debug'
}

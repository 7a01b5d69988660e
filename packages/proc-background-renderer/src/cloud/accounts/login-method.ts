import type { LoginMethod } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import { reportMessage } from '@orvelle/lib-ipc/logging/error-report-client.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'

const logger = rootLogger.namespace('auth')

/** Picks the login method for an account with these methods; undefined if there is no account. */
export function loginMethodAmong(methods: string[]): LoginMethod | undefined {
  if (methods.length === 0) return undefined
  if (methods.includes('password')) return { type: 'password' }
  if (methods.includes('google') || methods.includes('google.com')) return { type: 'google' }
  const names = methods.join(', ')
  const text = `email returned unexpected sign in types ${names}`
  logger.warn(text)
  reportMessage(text)
  return { type: 'error', message: `Sign in with ${names} is not supported. Please choose a different account.` }
}

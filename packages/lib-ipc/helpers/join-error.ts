import { isError } from '@orvelle/lib-base/is-error.ts'

/** Ends a join for a known reason. The message is written for the user. */
export class JoinError extends Error {
  override readonly name = 'JoinError'
}

/** An error from another process has lost its class. */
export const isJoinError = (error: unknown): error is Error => isError(error) && error.name === 'JoinError'

import { delay } from 'es-toolkit/promise/delay'
import { rootLogger } from '../logging/logger.ts'

const logger = rootLogger.namespace('promise-utils')

type Operation<Value> = () => Promise<Value>
type Test<Value> = (value: Value) => boolean

/** Runs the operation until its value is accepted, with the same delay after each attempt. */
export async function retryUntil<Value>(
  operation: Operation<Value>,
  isAccepted: Test<Value>,
  delayMs: number,
  attempts: number,
): Promise<Value> {
  for (let attemptsRemaining = attempts - 1; attemptsRemaining >= 0; attemptsRemaining--) {
    const accepted = await attempt(operation, isAccepted, { attemptsRemaining })
    if (accepted) return accepted.value
    await delay(delayMs)
  }
  throw new Error('Retries exhausted for promise.')
}

export interface BackoffOptions {
  numAttempts: number
  /** The minimum delay in milliseconds. */
  minDelay?: number
  base?: number
  /** Names the task in logs and in the final error. */
  taskName: string
  /** Whether another attempt would fail as well. The error is then thrown at once. */
  isFinal?: (error: unknown) => boolean
}

/** Runs the operation until its value is accepted, with random delays that grow from attempt to attempt. */
export async function retryWithBackoff<Value>(
  operation: Operation<Value>,
  isAccepted: Test<Value>,
  { numAttempts, minDelay, base, taskName, isFinal }: BackoffOptions,
): Promise<Value> {
  for (let number = 1; number <= numAttempts; number++) {
    const accepted = await attempt(operation, isAccepted, { taskName, attempt: number }, isFinal)
    if (accepted) return accepted.value
    await delay(backoffDelay(number, minDelay, base))
  }
  throw new Error(`Retries exhausted for promise ${taskName}`)
}

/** A random delay in milliseconds after the given attempt, counted from 1. */
export function backoffDelay(attempt: number, minDelay = 1000, base = 3): number {
  return Math.floor(Math.random() * (1000 * base ** attempt - minDelay) + minDelay)
}

async function attempt<Value>(
  operation: Operation<Value>,
  isAccepted: Test<Value>,
  details: Record<string, unknown>,
  isFinal?: (error: unknown) => boolean,
) {
  try {
    const value = await operation()
    if (isAccepted(value)) return { value }
    logger.error('Condition failed. Retrying.', details)
  } catch (error) {
    if (isFinal?.(error)) throw error
    logger.warn(`Promise rejected with error. Retrying. (cause: ${String(error)})`, details)
  }
  return undefined
}

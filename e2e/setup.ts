import { afterEach, expect } from 'vitest'
import { keepEvidence } from './application.ts'
import { takeUnexpectedErrors } from './logged-errors.ts'
import { keepTrying } from './patience.ts'

expect.poll = pollWithPatience as typeof expect.poll

afterEach(async ({ task }) => {
  const errors = takeUnexpectedErrors()
  if (errors.length > 0 || task.result?.state === 'fail') await keepEvidence(task.name)
  if (errors.length > 0) throw new Error(`Errors were logged that no expectErrors() names:\n${errors.join('\n')}`)
})

/** Vitest's own `expect.poll` has a fixed limit. This one waits for as long as the applications make progress. */
function pollWithPatience(read: () => unknown, { interval }: { interval?: number } = {}, isNegated = false): unknown {
  const get = (_target: object, matcher: string) => {
    if (matcher === 'not') return pollWithPatience(read, { interval }, !isNegated)
    return function match(...expected: unknown[]) {
      const call = new Error()
      Error.captureStackTrace(call, match)
      const step = async () => {
        const assertion = expect(await read())
        const matchers = (isNegated ? assertion.not : assertion) as unknown as Record<
          string,
          (...args: unknown[]) => void
        >
        matchers[matcher]!(...expected)
      }
      return keepTrying(step, interval).catch((error: Error) => {
        // The report is to show the test's line.
        error.stack = call.stack!.replace('Error', () => `${error.name}: ${error.message}`)
        throw error
      })
    }
  }
  return new Proxy({}, { get })
}

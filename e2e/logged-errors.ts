import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import type { Readable } from 'node:stream'
import { isFailureLine } from '@orvelle/lib-ipc/logging/is-failure-line.ts'

/** How many bytes of each log file have been checked. */
const checkedBytes = new Map<string, number>()
const printedErrors: string[] = []
let expected: (string | RegExp)[] = []

/** A session's measurements are sent at times of their own, and fail while a test keeps the cloud away. */
export const lostMetrics = /Failed calling \w+ cloud function/

/** Names errors that the running test provokes, by a part of their first line. Any other logged error fails the test. */
export function expectErrors(...errors: (string | RegExp)[]): void {
  expected.push(...errors)
}

/** Includes the logs of an instance in the check; they also hold the errors of the local services that it started. */
export function watchLogs(folder: string): void {
  for (const file of ['main.log', 'renderer.log'].map((name) => path.join(folder, name))) {
    if (!checkedBytes.has(file)) checkedBytes.set(file, 0)
  }
}

/** Includes the error output of a server that a test has started itself. */
export function watchErrorOutput(name: string, output: Readable): void {
  output.on('data', (text) => printedErrors.push(`${name}: ${text}`))
}

/** Returns the unexpected errors since the last call, and forgets what was expected. */
export function takeUnexpectedErrors(): string[] {
  const errors = [...checkedBytes.keys()].flatMap((file) => {
    const source = path.basename(file)
    return takeNewLines(file)
      .filter(isFailureLine)
      .map((line) => `${source}: ${line}`)
  })
  const isExpected = (line: string) =>
    expected.some((error) => (typeof error === 'string' ? line.includes(error) : error.test(line)))
  const unexpected = [...errors, ...printedErrors.splice(0)].filter((line) => !isExpected(line))
  expected = []
  return unexpected
}

function takeNewLines(file: string): string[] {
  if (!existsSync(file)) return []
  const bytes = readFileSync(file)
  const checked = checkedBytes.get(file)!
  checkedBytes.set(file, bytes.length)
  // A full log file is rotated.
  return String(bytes.subarray(checked <= bytes.length ? checked : 0)).split('\n')
}

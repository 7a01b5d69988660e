import { reportMessage } from '@orvelle/lib-ipc/logging/error-report-client.ts'

/** Sends a failure that the window doesn't show to the log and to error reporting. */
export function reportFailure(text: string): void {
  console.error(text)
  reportMessage(text)
}

import { reportMessage } from '@orvelle/lib-ipc/logging/error-report-client.ts'

/** Tells of what the window can't do and doesn't show: in the log and to error reporting. */
export function reportFailure(text: string): void {
  console.error(text)
  reportMessage(text)
}

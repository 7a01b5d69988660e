import { reportException, reportMessage } from './error-report-client.ts'
import './log-pipeline.ts' // redirects the console to the log file
import { maskSecrets } from './mask-secrets.ts'

/** Reports a failure in a page to the console, the log file and error reporting. */
export function reportError(text: string, error: unknown): void {
  console.error(text, error)
  reportMessage(text)
  reportException(maskSecrets(error))
}

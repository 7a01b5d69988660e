import { reportException, reportMessage } from './error-report-client.ts'
import './log-pipeline.ts' // lets what the console prints reach the log file
import { maskSecrets } from './mask-secrets.ts'

/** Tells of a failure in a page: on the console, in its log file and to error reporting. */
export function reportError(text: string, error: unknown): void {
  console.error(text, error)
  reportMessage(text)
  reportException(maskSecrets(error))
}

import { reportException, startErrorReports } from './error-report-client.ts'
import { buildContext, errorReportOptions, type ErrorReportSettings } from './error-report-options.ts'
import { tolvaneContextKey } from './log-record.ts'
import { rootLogger } from './logger.ts'

const logger = rootLogger.namespace('crash-reports')

/** `handleUnhandledError` replaces these, because it must also work without a client. */
const replacedIntegrations = ['OnUncaughtException', 'OnUnhandledRejection']

let isStarted = false

/** Keeps the main process alive through unhandled errors, and starts error reporting if a DSN is set. */
export function initMainCrashReporting(settings: ErrorReportSettings): void {
  if (isStarted) return
  isStarted = true
  process.on('uncaughtException', handleUnhandledError) // Node raises unhandled rejections here too
  if (!settings.errorReportAddress) return
  startErrorReports(async () => {
    const { init, captureException, captureMessage, setTag, addBreadcrumb } = await import('@sentry/node')
    init({
      ...errorReportOptions(settings, logger),
      integrations: (standard) => standard.filter(({ name }) => !replacedIntegrations.includes(name)),
    })
    return { captureException, captureMessage, setTag, addBreadcrumb }
  })
}

function handleUnhandledError(thrown: unknown): void {
  const error = thrown instanceof Error ? thrown : new Error(String(thrown))
  const { name: kind, message } = error
  logger.error('Unhandled error', {
    kind,
    message,
    [tolvaneContextKey]: { contexts: { build: buildContext }, error: { kind, message, origin: 'custom' } },
  })
  console.error(error) // logs the stack
  reportException(error, { mechanism: { type: 'onuncaughtexception', handled: false } })
}

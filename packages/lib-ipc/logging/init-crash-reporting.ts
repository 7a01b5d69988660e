import type { BrowserOptions } from '@sentry/browser'
import { startErrorReports } from './error-report-client.ts'
import { errorReportOptions, type ErrorReportSettings, maskBreadcrumb } from './error-report-options.ts'
import { rootLogger } from './logger.ts'

/** Starts error reporting in a page. Without a DSN the SDK is not even loaded. */
export function initCrashReporting(settings: ErrorReportSettings): void {
  start(errorReportOptions(settings, rootLogger.namespace('crash-reports-renderer')))
}

/** For pages that report without the filters and the build context. */
export function initReducedCrashReporting({ errorReportAddress }: ErrorReportSettings): void {
  start({ dsn: errorReportAddress, beforeBreadcrumb: maskBreadcrumb })
}

function start(options: BrowserOptions): void {
  if (!options.dsn) return
  startErrorReports(async () => {
    const { init, captureException, captureMessage, setTag, addBreadcrumb } = await import('@sentry/browser')
    init(options)
    return { captureException, captureMessage, setTag, addBreadcrumb }
  })
}

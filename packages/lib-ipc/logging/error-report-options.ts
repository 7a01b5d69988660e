import type { Breadcrumb, ErrorEvent } from '@sentry/browser'
import { BUILD_DATE, GIT_SHA, ORVELLE_VERSION, RELEASE_CHANNEL } from '../process/build-environment.ts'
import type { InstallationSettings } from '../settings/installation-settings.ts'
import type { Logger } from './logger.ts'
import { maskSecrets } from './mask-secrets.ts'

export type ErrorReportSettings = Pick<
  InstallationSettings,
  'errorReportAddress' | 'blockedErrorText' | 'blockedErrorFile'
>

export const buildContext = {
  version: ORVELLE_VERSION,
  git: GIT_SHA,
  build: BUILD_DATE,
  channel: RELEASE_CHANNEL,
}

/** Console breadcrumbs contain the raw arguments, which the log writer has not masked yet. */
export const maskBreadcrumb = (breadcrumb: Breadcrumb) => maskSecrets(breadcrumb) as Breadcrumb

/** Returns the client options that all processes share. */
export function errorReportOptions(settings: ErrorReportSettings, logger: Logger) {
  return {
    dsn: settings.errorReportAddress,
    maxValueLength: 2048,
    beforeBreadcrumb: (breadcrumb: Breadcrumb) => (breadcrumb.category === 'fetch' ? null : maskBreadcrumb(breadcrumb)),
    beforeSend: (event: ErrorEvent) => (isBlocked(event, settings, logger) ? null : event),
    initialScope: {
      contexts: { build: buildContext },
      tags: {
        'release.version': ORVELLE_VERSION,
        'release.git': GIT_SHA,
        'release.channel': RELEASE_CHANNEL,
      },
    },
  }
}

/** Whether the event is the known harmless error that the installation's settings block. */
function isBlocked(event: ErrorEvent, settings: ErrorReportSettings, logger: Logger): boolean {
  const exception = event.exception?.values?.[0]
  const value = exception?.value
  const filename = exception?.stacktrace?.frames?.at(-1)?.filename
  if (!value || !filename || value !== settings.blockedErrorText || filename !== settings.blockedErrorFile) return false
  logger.info('Blocked the event from being sent to Sentry', { value, filename })
  return true
}

import type { Breadcrumb, ErrorEvent } from '@sentry/browser'
import { BUILD_DATE, GIT_SHA, ORVELLE_VERSION, RELEASE_CHANNEL } from '../helpers/build-environment.ts'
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

/** Breadcrumbs of the console hold what was printed before the log writer has masked it. */
export const maskBreadcrumb = (breadcrumb: Breadcrumb) => maskSecrets(breadcrumb) as Breadcrumb

/** How every process starts its error-report client. */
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

/** Is it the one harmless failure that an installation wants to hear nothing of? */
function isBlocked(event: ErrorEvent, settings: ErrorReportSettings, logger: Logger): boolean {
  const exception = event.exception?.values?.[0]
  const value = exception?.value
  const filename = exception?.stacktrace?.frames?.at(-1)?.filename
  if (!value || !filename || value !== settings.blockedErrorText || filename !== settings.blockedErrorFile) return false
  logger.info('Blocked the event from being sent to Sentry', { value, filename })
  return true
}

import { getOSInfo } from '@orvelle/lib-ipc/helpers/os-info.ts'
import { maskSecretsInText } from '@orvelle/lib-ipc/logging/mask-secrets-in-text.ts'
import { deviceId } from '@orvelle/lib-ipc/preferences/device-id.ts'
import * as build from '@orvelle/lib-ipc/process/build-environment.ts'
import { installation } from '@orvelle/lib-ipc/settings/installation.ts'
import { logIntakeOf } from '@orvelle/lib-ipc/settings/log-intake.ts'
import type { LogEvent } from '@orvelle/lib-log-intake/config/init-configuration.ts'
import { createTolvaneLogs, type TolvaneLogs } from '@orvelle/lib-log-intake/tolvane-logs.ts'
import { isPlainObject, once } from 'es-toolkit'

/** The page's client of the log intake, started at the first call. There is none unless the settings name an intake. */
export const logIntake: () => TolvaneLogs | undefined = once(() => {
  const { settings } = installation()
  const intake = logIntakeOf(settings)
  if (!intake) return undefined

  const client = createTolvaneLogs({
    defaultSite: settings.logIntakeSite,
    stagingSite: settings.devLogIntakeSite,
    intakePrefix: settings.logIntakeHostPrefix,
    documentationSite: settings.knowledgeBaseUrl,
    scriptOrigins: [location.origin],
  })
  client.init({ ...intake, service: 'orvelle-desktop', forwardErrorsToLogs: false, sessionSampleRate: 100, beforeSend })
  client.setGlobalContext({
    // The pages run on the architecture that they were built for.
    client: { deviceId: deviceId(), arch: build.TARGET_ARCH, os: getOSInfo() },
    release: {
      date: build.BUILD_DATE,
      channel: build.RELEASE_CHANNEL,
      version: build.ORVELLE_VERSION,
      arch: build.TARGET_ARCH,
      git: { sha: build.GIT_SHA },
    },
  })
  return client
})

function beforeSend(event: LogEvent): boolean {
  if (typeof event.logger?.name !== 'string' && event.view) event.view.url = event.view.url.replace(/.*\//, '')
  maskTexts(event)
  return true
}

/** The pipeline masks by key. Secrets inside a string, such as a library's line in a log file, are caught here. */
function maskTexts(fields: object): void {
  for (const [key, value] of Object.entries(fields)) {
    if (typeof value === 'string') Reflect.set(fields, key, maskSecretsInText(value))
    else if (isPlainObject(value) || Array.isArray(value)) maskTexts(value)
  }
}

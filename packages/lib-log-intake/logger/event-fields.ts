import { mapValues } from 'es-toolkit'
import type { Configuration } from '../config/configuration.ts'
import { readGlobal, syntheticsInjectsMonitoring } from '../core/page.ts'
import type { Runtime } from '../core/runtime.ts'
import { type Fields, merge } from '../core/sanitize.ts'
import type { SessionTracker } from '../session/session-tracker.ts'
import type { ContextHolder } from './context-holder.ts'

export type ClientContexts = Record<'globalContext' | 'user' | 'account', ContextHolder>
export type ContextValues = Record<keyof ClientContexts, Readonly<Fields>>

export const valuesOf = (contexts: ClientContexts): ContextValues => mapValues(contexts, ({ current }) => current)

export interface FieldSources {
  runtime: Runtime
  configuration: Configuration
  sessions: SessionTracker
  contexts: ClientContexts
}

/** What the client adds to a log made at this time; nothing if the log must be dropped. */
export function logFields(
  { runtime, configuration, sessions, contexts }: FieldSources,
  date: number,
  { globalContext, user, account } = valuesOf(contexts),
): Fields | undefined {
  if (!runtime.hasConsent) return undefined
  const { latest, active } = sessions.find(date)
  // A hidden page gets no input, so there its logs are the only activity that can start the next session.
  if (!active) sessions.noteActivity()
  if (latest?.isTracked === false) return undefined

  const anonymousId = configuration.trackAnonymousUser ? active?.anonymousId : undefined
  const usr = merge({ anonymous_id: anonymousId }, user)
  return merge(
    {
      service: configuration.service ?? undefined,
      ...(active?.id && { session_id: active.id, session: { id: active.id } }),
      ...(account.id ? { account } : undefined),
      ...(Object.keys(usr).length > 0 && { usr }),
    },
    globalContext,
    monitoringContext(date),
  )
}

/** The same for an event of the internal telemetry, which is made now. */
export function telemetryFields({ runtime, sessions }: FieldSources): Fields | undefined {
  if (!runtime.hasConsent) return undefined
  const { active } = sessions.find(Date.now())
  const monitoring = monitoringContext(Date.now())
  return {
    ...(active?.id && { session: { id: active.id } }),
    anonymous_id: active?.anonymousId,
    ...(monitoring && {
      application: { id: monitoring.application_id },
      view: { id: monitoring.view?.id },
      action: { id: monitoring.user_action?.id },
    }),
  }
}

interface MonitoringContext extends Fields {
  application_id?: string
  view?: { id?: string }
  user_action?: { id?: string }
}

/** A page monitor that runs beside this client links the events to its own views. */
function monitoringContext(date: number): MonitoringContext | undefined {
  // Reading the cookies can mean a round trip to the browser process, which is too much for every log.
  if (!readGlobal('TV_RUM') && !readGlobal('TV_RUM_SYNTHETICS')) return undefined
  const monitor = readGlobal(syntheticsInjectsMonitoring() ? 'TV_RUM_SYNTHETICS' : 'TV_RUM') as
    { getInternalContext?: (startTime: number) => MonitoringContext | undefined } | undefined
  return monitor?.getInternalContext?.(date - performance.timeOrigin)
}

import { collectConsoleCalls } from './collectors/console-calls.ts'
import { collectFailedRequests } from './collectors/failed-requests.ts'
import { collectReports } from './collectors/reports.ts'
import type { FinishedRequest } from './collectors/watch-requests.ts'
import type { Configuration } from './config/configuration.ts'
import type { Backlog, Observable } from './core/observable.ts'
import { eventBridge, isWorker } from './core/page.ts'
import type { Runtime } from './core/runtime.ts'
import { startTelemetry } from './internal-telemetry.ts'
import { createAssembly } from './logger/assembly.ts'
import type { ClientContexts } from './logger/event-fields.ts'
import type { Collect, RawLog } from './logger/raw-log.ts'
import { type SessionTracker, startSessionTracker } from './session/session-tracker.ts'
import { Batch } from './transport/batch.ts'

/** What has been watched since before the start. */
interface EarlySources {
  contexts: ClientContexts
  runtimeErrors: Backlog<RawLog>
  fetches: Observable<FinishedRequest>
}

export interface Collection {
  collect: Collect
  sessions: SessionTracker
  /** There is none when the embedding program carries the events. */
  batch: Batch | undefined
}

/** Connects the collectors, the assembly and the transport of a configured client. */
export function startIntakeCollection(runtime: Runtime, configuration: Configuration, early: EarlySources): Collection {
  const { monitor } = runtime
  const { contexts, runtimeErrors, fetches } = early
  const sessions = startSessionTracker(runtime, configuration)
  const sources = { runtime, configuration, sessions, contexts }
  const assemble = createAssembly(sources, reportAgentError)
  const bridge = eventBridge()
  const batch = bridge ? undefined : new Batch(runtime, configuration, 'logs', reportAgentError)
  sessions.expireObservable.subscribe(() => batch?.flush())

  function collect(log: RawLog): void {
    const event = assemble(log)
    if (!event) return
    runtime.inspection.notify({ kind: 'logs', event })
    bridge?.('log', event)
    batch?.add(event)
  }

  function reportAgentError(message: string): void {
    collect({ rawLogsEvent: { date: Date.now(), message, origin: 'agent', status: 'error' } })
    runtime.addTelemetryDebug('Error reported to customer', { 'error.message': message })
  }

  startTelemetry(sources, reportAgentError)
  if (configuration.storeContextsAcrossPages && !isWorker()) {
    for (const context of Object.values(contexts)) context.persistContextAcrossPages()
  }
  if (configuration.forwardErrorsToLogs) collectFailedRequests(monitor, fetches, collect)
  runtimeErrors.drain((log) => configuration.forwardErrorsToLogs && collect(log))
  collectConsoleCalls(monitor, configuration.forwardConsoleLogs, collect)
  collectReports(monitor, configuration.forwardReports, collect)
  return { collect, sessions, batch }
}

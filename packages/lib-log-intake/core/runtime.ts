import type { Deployment } from '../config/deployment.ts'
import type { ExperimentalFeature } from '../config/init-configuration.ts'
import { type Display, takeConsole } from './display.ts'
import { Monitor } from './monitor.ts'
import { Backlog, Observable } from './observable.ts'
import type { Fields } from './sanitize.ts'

export const sdkVersion = '6.23.0'

export const TrackingConsent = { GRANTED: 'granted', NOT_GRANTED: 'not-granted' } as const
export type TrackingConsent = (typeof TrackingConsent)[keyof typeof TrackingConsent]

export type RawTelemetryEvent = Fields & { type: 'log' | 'configuration' | 'usage'; status?: 'debug' | 'error' }

const maxWaitingTelemetry = 100

/** What all parts of one client share, from its creation on. */
export class Runtime {
  readonly deployment: Deployment
  /** The console for loggers, and for the client's own messages. */
  readonly console: Display = takeConsole()
  readonly display: Display = takeConsole('Tolvane Browser SDK:')
  readonly monitor = new Monitor(this.display)
  readonly features = new Set<ExperimentalFeature>()
  readonly telemetry = new Backlog<RawTelemetryEvent>(maxWaitingTelemetry)
  readonly consentChanges = new Observable()
  /** For developers' tools: every assembled event. */
  readonly inspection = new Observable<{ kind: 'logs' | 'telemetry'; event: Fields }>()
  consent: TrackingConsent | undefined

  constructor(deployment: Deployment) {
    this.deployment = deployment
  }

  get hasConsent(): boolean {
    return this.consent === TrackingConsent.GRANTED
  }

  addTelemetryDebug(message: string, context: Fields): void {
    this.telemetry.add({ type: 'log', status: 'debug', message, ...context })
  }

  /** The end of a console message that points into the documentation. */
  moreDetails(page: string): string {
    return `More details: ${this.deployment.documentationSite}/${page}`
  }
}

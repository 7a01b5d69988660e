import type { Scope } from '@orvelle/lib-base/scope.ts'
import type { AppService } from '@orvelle/lib-ipc/contracts/app-service.ts'
import type { OrvelleNative } from '@orvelle/lib-ipc/contracts/orvelle-native.ts'
import { debounce } from 'es-toolkit'
import { installationFields, logger, type MeasuredSession, type PostMetrics } from './metrics.ts'

export const MetricsEventTypes = {
  CPU_EVENT: 'cpu-event',
  CALL_QUALITY_EVENT: 'call-quality-event',
  APP_TRACKING_EVENT: 'app-tracking-event',
  SESSION_METRICS_EVENT: 'session-metrics-event',
  SESSION_USER_INITIAL_MACHINE_STATE_EVENT: 'session-user-machine-initial-state-event',
} as const
type EventType = (typeof MetricsEventTypes)[keyof typeof MetricsEventTypes]

const cpuIntervalMs = 60_000
const cameraQuietMs = 5000

interface MetricsDeps {
  post: PostMetrics
  machine: Pick<AppService, 'getCpuAndMemInfo' | 'getInitialMachineState'>
  native: Pick<OrvelleNative, 'getCpuThrottlingStats'>
}

/** Reports a session's measurements to the cloud. A failure is logged and loses the event; no method rejects. */
export class MetricsService {
  readonly #deps: MetricsDeps
  /** Stays after the leave, so that late events still carry its ids. */
  session?: MeasuredSession
  #startTime = 0

  constructor(deps: MetricsDeps) {
    this.#deps = deps
  }

  /** Samples the CPU until the scope ends. */
  start(scope: Scope, { profile, orvelle, localUser }: MeasuredSession): void {
    this.session = { profile, orvelle, localUser }
    this.#startTime = 0
    this.#scheduleCpuSample(scope)
  }

  /** Takes the time at which the local user entered the room's record. */
  setStartTime(startTime: number): void {
    this.#startTime = startTime
  }

  readonly onLocalVideoChanged: (isEnabled: boolean) => void = debounce((localVideoEnabled: boolean) => {
    void this.addEvent(MetricsEventTypes.SESSION_METRICS_EVENT, { localVideoEnabled })
  }, cameraQuietMs)

  async addEvent(eventType: EventType, payload: object): Promise<void> {
    if (!this.session) return
    const { profile, orvelle, localUser } = this.session
    const body = {
      version: '2021-01-04',
      uid: profile.uid,
      orvelleId: orvelle.id,
      timestamp: Date.now(),
      eventType,
      startTime: this.#startTime,
      payload,
      ...installationFields(),
      jid: localUser.jid,
      avJid: localUser.avJid,
    }
    try {
      const response = await this.#deps.post('addMetricsEvent', profile, { method: 'POST', body })
      if (response.ok) return
      const responseText = await response.text()
      logger.error('addMetricsEvent was not OK', { responseStatus: response.status, responseText })
    } catch (error) {
      logger.report('Failed calling addMetricsEvent cloud function', error)
    }
  }

  /** Sends the machine's state as a metrics event, not to the log. */
  async logInitialMachineState(): Promise<void> {
    const state = await this.#deps.machine.getInitialMachineState().catch(logAs('Unable to query the machine state'))
    if (state) await this.addEvent(MetricsEventTypes.SESSION_USER_INITIAL_MACHINE_STATE_EVENT, state)
  }

  #scheduleCpuSample(scope: Scope): void {
    scope.after(cpuIntervalMs, () => void this.#logCpu().then(() => this.#scheduleCpuSample(scope)))
  }

  /** Sends a CPU sample as a metrics event, not to the log. */
  async #logCpu(): Promise<void> {
    const { native, machine } = this.#deps
    const cpuThrottling = await native.getCpuThrottlingStats().catch(logAs('Unable to query Cpu Throttling metrics'))
    const info = await machine.getCpuAndMemInfo().catch(logAs('Unable to query App metrics'))
    if (!info) return
    const orvelleProcessesCpu = info.orvelleProcessesCpu.map((entry) => ({ ...entry, name: withoutQuery(entry.name) }))
    await this.addEvent(MetricsEventTypes.CPU_EVENT, { ...info, orvelleProcessesCpu, cpuThrottling })
  }
}

/** A page without a title is named by its address, whose query can hold a room's name. */
const withoutQuery = (name: string) => (URL.canParse(name) ? name.replace(/[?#].*/s, '') : name)

const logAs = (failure: string) => (error: unknown) => void logger.report(failure, error)

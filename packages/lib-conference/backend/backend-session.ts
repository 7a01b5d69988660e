import type { Main } from '@orvelle/lib-ipc/contracts/main.ts'
import { type SessionApi, sessionApiClient } from '@orvelle/lib-ipc/contracts/session-api.ts'
import { BackendRole, type ConferenceOpenParams } from '@orvelle/lib-ipc/contracts/types/conference.ts'
import { SerialTaskQueue } from '@orvelle/lib-base/serial-task-queue.ts'
import { Scope } from '@orvelle/lib-base/scope.ts'
import { errorTrackingKey } from '@orvelle/lib-ipc/logging/log-record.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import type { Client } from '@orvelle/lib-ipc/rpc/create-proxy.ts'
import { DelegatingEventEmitter } from '@orvelle/lib-base/emitter.ts'
import { AbortReason } from '@orvelle/lib-ipc/tracing/abort-reason.ts'
import { TraceStep } from '@orvelle/lib-ipc/tracing/trace-step.ts'
import { ConnectionTrace } from '@orvelle/lib-ipc/tracing/trace.ts'
import type { ConferenceSetup } from '../conference/conference-setup.ts'
import { Conference } from '../conference/conference.ts'
import { connectingTerminated, OrvelleConnection } from '../connection/orvelle-connection.ts'
import type { LibraryConference, Participant, Track } from '../library/conference-library.ts'
import { configureLibrary } from '../library/configure-library.ts'
import { listen } from '../library/listen.ts'
import { MemberReports } from '../participants/member-reports.ts'
import { presenceProperty } from '../participants/presence.ts'
import type { BackendEvents } from './backend-event.ts'
import type { BackendHost, StatisticsTracer } from './backend-host.ts'
import type { ConferenceConnectOptions } from './conference-connect-options.ts'
import { sendRtcMetrics } from './send-rtc-metrics.ts'
import { StatisticsSubscriptions } from './statistics-subscriptions.ts'
import { watchStatistics } from './watch-statistics.ts'

export interface ConferenceJoinOptions {
  muteMicOnJoin?: boolean
  connect: ConferenceConnectOptions
}

/**
 * Opens and leaves rooms, one at a time. A leave can abort an `open` at any point, so `open` must read `stay` first and
 * call its `throwIfAborted` after each await.
 */
export abstract class BackendSession extends DelegatingEventEmitter<BackendEvents> {
  protected readonly role: BackendRole
  protected readonly logger
  protected readonly statistics: StatisticsSubscriptions
  protected readonly connection: OrvelleConnection
  protected conference: Conference | undefined
  protected sessionAPI: Client<SessionApi> | undefined
  /** The service to which the conference delivers the messages it receives. */
  protected mainWebContentsProxy: Client<Main> | undefined
  /** Whether the first microphone starts muted. */
  protected muteLocalUserOnJoin = false
  readonly #host: BackendHost
  /** Owns the listeners of the current conference. */
  #scope: Scope | undefined
  readonly #leaves = new SerialTaskQueue()
  #stay = new AbortController()
  #members: MemberReports | undefined
  #tracer: StatisticsTracer | undefined

  constructor(role: BackendRole, host: BackendHost) {
    super()
    this.role = role
    this.#host = host
    this.logger = rootLogger.namespace(role)
    this.connection = new OrvelleConnection(host.library, role)
    this.statistics = new StatisticsSubscriptions(host.sendToWindow, this.logger)
    configureLibrary(host.library, this.logger, role === BackendRole.AV)
    window.onerror = (message, _source, _line, _column, error) => {
      this.logger.error(String(error ?? message), { [errorTrackingKey]: error ?? true })
    }
  }

  get isJoined(): boolean {
    return this.connection.isConnected && this.conference?.isJoined === true
  }

  /** Aborted by the next leave. */
  protected get stay(): AbortSignal {
    return this.#stay.signal
  }

  /** Leaves the room, or aborts a pending `open`. */
  leave(): Promise<void> {
    this.#stay.abort(connectingTerminated)
    this.#stay = new AbortController()
    return this.#leaves.add(() => this.#leave())
  }

  /** Call at the start of each `open`: forwards the records of this process's peer connections to the session. */
  protected installTracer(): void {
    this.#tracer = this.#host.traceStatistics((record) => {
      if (!this.sessionAPI) {
        this.logger.error('sendRtcMetrics failed - sessionAPI not ready', { [errorTrackingKey]: true })
        return
      }
      sendRtcMetrics(this.sessionAPI, this.role, record).catch((error: unknown) => {
        this.logger.warn(`The session has not taken the metric ${record.data[0]}: ${error}`)
      })
    })
  }

  /** Resolves when the room is joined and the first local tracks exist. */
  protected async openJitsi(
    stay: AbortSignal,
    roomName: string,
    devices: ConferenceSetup['devices'],
    params: ConferenceOpenParams,
    options: ConferenceJoinOptions,
    trustBWE: boolean,
  ): Promise<void> {
    const { JITSI_OPEN_BACKEND, JITSI_CONNECT_TO_JITSI } = TraceStep
    const span = new ConnectionTrace().getTraceSpan(
      `${this.role} ${JITSI_OPEN_BACKEND}`,
      `${this.role} ${JITSI_CONNECT_TO_JITSI}`,
    )
    await this.#leaves.add(() => undefined)
    stay.throwIfAborted()
    if (this.isJoined) {
      span.abort(AbortReason.PREVIOUS_CONFERENCE_NOT_TORN_DOWN)
      throw new Error('openJitsi: already joined')
    }
    this.muteLocalUserOnJoin = options.muteMicOnJoin ?? false
    span.log(`Open room ${roomName}.`)
    this.connection.changeServerURL(params.videoServerURL)
    this.connection.changeBridgeChannelProtocol(params.dataChannelProtocol)
    this.ensureAll()
    await this.connection.connect(roomName, params)
    stay.throwIfAborted()
    this.#reportJoinStep()
    this.connection.once('disconnect', (reason) => void this.#onServerLost(reason))

    const setupSpan = span.startSpan(`${this.role} ${TraceStep.JITSI_CONFERENCE_SETUP}`)
    const isP2pEnabled = await this.isP2pEnabled()
    stay.throwIfAborted()
    const connect = { ...options.connect, billingId: params.userIdentifier }
    const jitsiConference = this.connection.createConference(roomName, isP2pEnabled, connect, trustBWE, setupSpan)
    jitsiConference.setDisplayName(params.displayName ?? '')
    jitsiConference.setLocalParticipantProperty(presenceProperty, JSON.stringify(params.orvellePresence))
    const { library, effects } = this.#host
    const { useNoiseReduction, useBackgroundBlurring } = params
    this.conference = new Conference({
      library,
      jitsiConference,
      mainWebContentsProxy: this.mainWebContentsProxy,
      roomName,
      devices,
      role: this.role,
      useNoiseReduction,
      useBackgroundBlurring,
      effects,
    })
    this.conference.on('conference-lost', (reason) => void this.#onServerLost(reason))
    this.#listen(jitsiConference, params)
    await this.conference.join()
    stay.throwIfAborted()
    this.#reportJoinStep()
    setupSpan.finishSpan()
    this.emit('conference-setup-complete')
    span.finishSpan()
  }

  /** Creates the missing clients, which later sessions reuse. */
  protected ensureAll(): void {
    this.sessionAPI ??= sessionApiClient()
  }

  protected isP2pEnabled(): boolean | Promise<boolean> {
    return this.#host.isP2pAllowed
  }

  protected onTrackAdded(_track: Track): void {}

  protected onTrackRemoved(_track: Track): void {}

  protected async onUserJoined(id: string, participant: Participant): Promise<void> {
    await this.#members?.onUserJoined(id, participant)
  }

  protected onConferenceUniqueIdSet(meetingUniqueId: string, { userIdentifier, confId }: ConferenceOpenParams): void {
    const { jitsiConference } = this.conference!
    const endpointId = jitsiConference.myUserId()
    this.logger.info('Conference unique ID set', { confId, endpointId, meetingUniqueId, userIdentifier })
    this.#tracer?.identity('identity', null, {
      _statsCurrentId: userIdentifier,
      meetingUniqueId,
      endpointId,
      displayName: userIdentifier,
      confName: jitsiConference.getName(),
      isBreakoutRoom: false,
      ...jitsiConference.options.config,
      confId,
    })
  }

  #listen(conference: LibraryConference, params: ConferenceOpenParams): void {
    const scope = (this.#scope = new Scope())
    const members = new MemberReports(this.role, conference, this.sessionAPI!)
    this.#members = members
    listen(scope, conference, 'conference.joined', () => {
      this.#tracer?.entry('conferenceStartTimestamp', null, Date.now())
    })
    listen(scope, conference, 'conference.unique_id_set', (id) => this.onConferenceUniqueIdSet(id, params))
    listen(scope, conference, 'conference.trackRemoved', (track) => this.onTrackRemoved(track))
    listen(scope, conference, 'conference.trackAdded', (track) => this.onTrackAdded(track))
    listen(scope, conference, 'conference.userLeft', (id, participant) => members.onUserLeft(id, participant))
    listen(scope, conference, 'conference.userJoined', (id, participant) => void this.onUserJoined(id, participant))
    listen(scope, conference, 'conference.participant_property_changed', (participant, name) => {
      void members.onUserPropertyChanged(participant, name)
    })
    listen(scope, conference, 'conference.lastNEndpointsChanged', (leaving, entering) => {
      this.logger.info(`LastN Groups Update: L:${leaving}, E:${entering}`)
    })
    listen(
      scope,
      conference,
      'cq.local_stats_updated',
      watchStatistics(this.role, (use) => this.emit('video-codec-used', use)),
    )
    listen(scope, this.#host.library.mediaDevices, 'mediaDevices.devicechange', (devices) => {
      this.emit('device-list-changed', devices)
    })
  }

  #reportJoinStep(): void {
    this.logger.warnIfFails('Failed to report a step of the join', () => this.sessionAPI!.onJoinStep())
  }

  /** The backend never reconnects: the session ends, and with it both conferences. */
  async #onServerLost(reason?: string): Promise<void> {
    this.logger.info('Unexpected server disconnect. Leaving conference.', { reason })
    if (!this.conference) {
      this.logger.warn('We have no conference after a disconnect!')
      return
    }
    this.logger.info('Tearing down local tracks.')
    await this.conference.detachUserDevices()
    this.logger.info('Tracks removed.')
    try {
      this.logger.info('Request disconnect from session')
      await this.sessionAPI?.backendDisconnect()
    } catch (error) {
      this.logger.info(`Error telling the session to leave the conference: ${error}`)
    }
  }

  async #leave(): Promise<void> {
    const { conference } = this
    if (conference?.isJoining) this.logger.warn('Request to leave while still joining')
    else if (!this.isJoined) this.logger.warn('Attempt to leave while not joined or joining a conference')
    this.#scope?.end()
    this.statistics.endAll()
    await conference?.leave()
    await this.connection.disconnect()
    conference?.onConnectionClosed()
    this.conference = undefined
  }
}

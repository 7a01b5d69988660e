import { DelegatingEventEmitter } from '@orvelle/lib-base/emitter.ts'
import type { Scope } from '@orvelle/lib-base/scope.ts'
import type { SessionApi } from '@orvelle/lib-ipc/contracts/session-api.ts'
import type { BackendRole, ConferenceKind } from '@orvelle/lib-ipc/contracts/types/conference.ts'
import { reportMessage } from '@orvelle/lib-ipc/logging/error-report-client.ts'
import type { JoinedConference, PartsRoom } from '../joined-conference.ts'
import type { LocalStatistics } from '../library/conference-library.ts'
import { listen } from '../library/listen.ts'
import type { RtcStatsRecord } from '../statistics/rtc-stats-tracer.ts'
import type { TraceStatistics } from '../statistics/trace-webrtc.ts'

export interface StatisticsSetup {
  role: BackendRole
  session(): Pick<SessionApi, 'sendRtcMetrics'>
  trace: TraceStatistics
  /** Sends to a window on an IPC channel, and returns whether that worked or why not. */
  sendToWindow(webContentsId: number, channel: string, ...args: unknown[]): 'sent' | 'missing' | 'destroyed'
}

/** Measures the conference: for the session, and for the windows that subscribe, each on its own channel. */
export class Statistics {
  readonly events = new DelegatingEventEmitter<{ 'video-codec-used': [use: { avJid: string; codec: string }] }>()
  readonly #room: PartsRoom
  readonly #setup: StatisticsSetup
  /** By channel and window. */
  readonly #subscriptions = new Map<string, Scope>()

  constructor(room: PartsRoom, setup: StatisticsSetup) {
    this.#room = room
    this.#setup = setup
    room.onJoined((joined) => this.#onJoined(joined))
  }

  async subscribeToLocalStats(_kind: ConferenceKind, channel: string, webContentsId: number): Promise<boolean> {
    return this.#subscribe('cq.local_stats_updated', channel, webContentsId)
  }

  async subscribeToRemoteStats(_kind: ConferenceKind, channel: string, webContentsId: number): Promise<boolean> {
    return this.#subscribe('cq.remote_stats_updated', channel, webContentsId)
  }

  async unsubscribeFromStats(_kind: ConferenceKind, channel: string, webContentsId: number): Promise<void> {
    this.#subscriptions.get(`${channel}-${webContentsId}`)?.end()
  }

  #onJoined({ scope, conference, params: { userIdentifier, confId } }: JoinedConference): void {
    const { logger } = this.#room
    const tracer = this.#startTracer()
    tracer.entry('conferenceStartTimestamp', null, Date.now())
    listen(scope, conference, 'conference.unique_id_set', (meetingUniqueId) => {
      const endpointId = conference.myUserId()
      logger.info('Conference unique ID set', { confId, endpointId, meetingUniqueId, userIdentifier })
      tracer.identity({
        _statsCurrentId: userIdentifier,
        meetingUniqueId,
        endpointId,
        displayName: userIdentifier,
        confName: conference.getName(),
        isBreakoutRoom: false,
        ...conference.options.config,
        confId,
      })
    })
    listen(scope, conference, 'cq.local_stats_updated', ({ codec = {} }) => {
      for (const [avJid, streams] of Object.entries(codec)) {
        for (const { video } of Object.values(streams))
          if (video) this.events.emit('video-codec-used', { avJid, codec: video })
      }
    })
    listen(scope, conference, 'cq.local_stats_updated', reportLowQuality(this.#setup.role))
    listen(scope, conference, 'conference.server_region_changed', (serverRegion) => {
      logger.info('Server region changed', { serverRegion })
    })
    listen(scope, conference, 'conference.lastNEndpointsChanged', (leaving, entering) => {
      logger.info(`LastN Groups Update: L:${leaving}, E:${entering}`)
    })
    listen(scope, conference, 'conference.p2pStatus', (_conference, p2p) => {
      logger.info('Peer-to-peer status updated', { p2p })
    })
  }

  /** The tracer outlasts the conference, so its callback must not be made where it would keep that in memory. */
  #startTracer() {
    const session = this.#setup.session()
    return this.#setup.trace((record) => {
      void this.#room.logger.warnIfFails(`The session has not taken the metric ${record.data[0]}`, () =>
        session.sendRtcMetrics(...metricOf(record, this.#setup.role)),
      )
    })
  }

  #subscribe(event: 'cq.local_stats_updated' | 'cq.remote_stats_updated', channel: string, webContentsId: number) {
    const { joined, logger } = this.#room
    if (!joined) return false
    const key = `${channel}-${webContentsId}`
    if (this.#subscriptions.has(key)) {
      const operation = event === 'cq.local_stats_updated' ? 'subscribeToLocalStats' : 'subscribeToRemoteStats'
      throw new Error(`${operation}: ${key} already registered`)
    }
    const subscription = joined.scope.child()
    this.#subscriptions.set(key, subscription)
    subscription.add(() => this.#subscriptions.delete(key))
    listen(subscription, joined.conference, event, (...statistics: unknown[]) => {
      const result = this.#setup.sendToWindow(webContentsId, channel, ...statistics)
      if (result === 'missing') logger.error('No window follows these statistics', { webContentsId })
      if (result !== 'sent') subscription.end()
    })
    return true
  }
}

function metricOf(
  { data: [name, peerConnectionId, value, time] }: RtcStatsRecord,
  role: BackendRole,
): Parameters<SessionApi['sendRtcMetrics']> {
  const tags = [`role:${role}`]
  if (peerConnectionId) tags.unshift(`pc_id:${peerConnectionId}`, `p2p:${peerConnectionId.endsWith('_p2p')}`)
  return [[name, value], time, tags]
}

/** Returns a listener that reports a low connection quality once. */
function reportLowQuality(role: BackendRole): (statistics: LocalStatistics) => void {
  let wasReported = false
  return ({ connectionQuality, packetLoss, jvbRTT, serverRegion }) => {
    if (wasReported || !packetLoss || connectionQuality >= 50) return
    wasReported = true
    reportMessage(`${role} connection quality < 50 / 100`, {
      contexts: { localStats: { connectionQuality, jvbRTT, serverRegion, packetLoss } },
    })
  }
}

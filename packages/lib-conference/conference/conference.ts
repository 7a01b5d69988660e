import type { Main } from '@orvelle/lib-ipc/contracts/main.ts'
import { Scope } from '@orvelle/lib-base/scope.ts'
import { DataChannelEvent, type PeerMessage } from '@orvelle/lib-ipc/peer/peer-message.ts'
import { withNetwork } from '@orvelle/lib-ipc/helpers/with-network.ts'
import { errorTrackingKey } from '@orvelle/lib-ipc/logging/log-record.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import type { Client } from '@orvelle/lib-ipc/rpc/create-proxy.ts'
import { DelegatingEventEmitter } from '@orvelle/lib-base/emitter.ts'
import { AbortReason } from '@orvelle/lib-ipc/tracing/abort-reason.ts'
import { Milestone } from '@orvelle/lib-ipc/tracing/milestone.ts'
import type { TraceSpan } from '@orvelle/lib-ipc/tracing/trace-span.ts'
import { TraceStep } from '@orvelle/lib-ipc/tracing/trace-step.ts'
import { ConnectionTrace } from '@orvelle/lib-ipc/tracing/trace.ts'
import { connectingTerminated } from '../connection/orvelle-connection.ts'
import type { ConferenceLibrary, LibraryConference, Track } from '../library/conference-library.ts'
import { listen } from '../library/listen.ts'
import { Participants } from '../participants/participants.ts'
import { DesktopSharing } from '../sharing/desktop-sharing.ts'
import type { ConferenceEvents, ConferenceSetup } from './conference-setup.ts'
import { listenToConference } from './listen-to-conference.ts'
import { fitsBridgeChannel } from './message-limits.ts'
import { Transcription } from './transcription.ts'
import { UserDevices } from './user-devices.ts'

/** INTERRUPTED means that we leave as soon as the library has joined. A conference is joined once and ends in LEFT. */
const ConferenceState = { INIT: 0, JOINING: 1, JOINED: 2, LEAVING: 3, LEFT: 4, INTERRUPTED: 5 } as const

const leaveLimitMs = 5000
const earlyMessageLimit = 100

/** Wraps one conference of the library, from join to leave. */
export class Conference extends DelegatingEventEmitter<ConferenceEvents> {
  readonly library: ConferenceLibrary
  readonly jitsiConference: LibraryConference
  readonly logger
  readonly devices: UserDevices
  readonly sharing = new DesktopSharing(this)
  readonly participants = new Participants(this)
  readonly transcription = new Transcription(this)
  readonly #setup: ConferenceSetup
  readonly #scope = new Scope()
  #state: (typeof ConferenceState)[keyof typeof ConferenceState] = ConferenceState.INIT
  /** Until the bridge channel first opens, which may be after the other members are known. */
  #earlyMessages: [to: string, message: PeerMessage][] | undefined = []
  /** Set while the library is joining. */
  #onLibraryJoined: (() => void) | undefined

  constructor(setup: ConferenceSetup) {
    super()
    this.#setup = setup
    this.library = setup.library
    this.jitsiConference = setup.jitsiConference
    this.logger = rootLogger.namespace([setup.role, 'conference'])
    listen(this.#scope, this.jitsiConference, 'conference.dataChannelOpened', () => this.#onBridgeChannelOpened())
    this.devices = new UserDevices(this, setup)
  }

  get isJoined(): boolean {
    return this.#state === ConferenceState.JOINED
  }

  get isJoining(): boolean {
    return this.#state === ConferenceState.JOINING
  }

  /** Returns the local endpoint id. */
  id(): string {
    return this.jitsiConference.myUserId()
  }

  /** Call after each await; throws if we left meanwhile. */
  assertJoined(): void {
    if (!this.isJoined) throw connectingTerminated
  }

  /** Resolves once the microphone or desktop track exists, too. */
  async join(): Promise<void> {
    const span = this.#openSpan(TraceStep.JITSI_JOIN_CONFERENCE, TraceStep.JITSI_CONFERENCE_SETUP)
    if (this.#state !== ConferenceState.INIT) {
      span.abort(AbortReason.JOIN_CONFERENCE_FAILED_PREVIOUS_CONFERENCE_STATE_EXISTS)
      throw 'Attempt to join a previously used conference'
    }
    this.#state = ConferenceState.JOINING
    this.jitsiConference.setLastN(-1) // Receive everyone's video.
    const { promise, resolve } = Promise.withResolvers<void>()
    const joining = new Scope()
    const endWith = (end: () => Promise<void>) => {
      joining.end()
      this.#onLibraryJoined = undefined
      resolve(end())
    }
    this.#onLibraryJoined = () => endWith(() => this.#onJoined(span))
    listen(joining, this.jitsiConference, 'conference.joined', this.#onLibraryJoined)
    listen(joining, this.jitsiConference, 'conference.failed', (reason) =>
      endWith(() => this.#onJoinFailed(span, reason)),
    )
    span.log(`Attempt to join orvelle ${this.#setup.roomName}`)
    this.jitsiConference.join()
    await promise
  }

  /** Never rejects. */
  async leave(): Promise<void> {
    this.#scope.end()
    this.devices.fallback.stop()
    switch (this.#state) {
      case ConferenceState.INIT:
        this.#state = ConferenceState.LEFT
        break
      case ConferenceState.JOINING:
        this.#state = ConferenceState.INTERRUPTED
        break
      case ConferenceState.JOINED:
        await this.#leaveRoom()
        break
      case ConferenceState.LEAVING:
        this.logger.warn('Attempt to leave while leaving, ignoring')
        break
      case ConferenceState.INTERRUPTED:
        this.logger.warn('Attempt to leave in the interrupted state, ignoring')
    }
  }

  /** Finishes an interrupted join, whose confirmation can no longer arrive. */
  onConnectionClosed(): void {
    if (this.#state === ConferenceState.INTERRUPTED) this.#onLibraryJoined?.()
  }

  /** Turns off everything that the user sends. */
  async detachUserDevices(): Promise<void> {
    await Promise.all([this.#try(() => this.sharing.forceEndCapturer()), this.#try(() => this.devices.release())])
  }

  /** Over the bridge to one endpoint, or with an empty `to` to all; lost while the channel is broken. */
  sendDataChannelMessage(to: string, msgPayload: PeerMessage): void {
    if (!this.isJoined) return
    if (!fitsBridgeChannel(msgPayload)) {
      this.logger.error('A message is too large for the bridge channel and was not sent', { event: msgPayload.event })
      return
    }
    if (this.#earlyMessages) {
      if (this.#earlyMessages.length < earlyMessageLimit) this.#earlyMessages.push([to, msgPayload])
      return
    }
    try {
      this.jitsiConference.sendEndpointMessage(to, { to, from: this.id(), msgPayload, timestamp: Date.now() })
    } catch {
      // The library has logged the error. Callers that need a reply send again.
    }
  }

  /** Asks the sharer to share again. */
  notifyStreamPublishFailed(endpointId: string): void {
    this.sendDataChannelMessage(endpointId, { event: DataChannelEvent.STREAM_PUBLISH_FAILED })
  }

  registerMuteChangeListener(handler: (track: Track) => void): void {
    listen(this.#scope, this.jitsiConference, 'conference.trackMuteChanged', handler)
  }

  registerAudioLevelChangeListener(handler: (endpointId: string, level: number) => void): void {
    listen(this.#scope, this.jitsiConference, 'conference.audioLevelsChanged', handler)
  }

  /** Calls the background process without waiting for the reply. */
  notifyMain(tell: (main: Client<Main>) => Promise<void>): void {
    const { mainWebContentsProxy } = this.#setup
    if (!mainWebContentsProxy) return
    tell(mainWebContentsProxy).catch((error: unknown) => {
      this.logger.warn(`The background process has not taken a message: ${error}`)
    })
  }

  async #onJoined(span: TraceSpan): Promise<void> {
    const isInterrupted = this.#state === ConferenceState.INTERRUPTED
    this.#state = ConferenceState.JOINED
    if (isInterrupted) {
      span.warn('Conference joining was interrupted, we are leaving')
      span.abort(AbortReason.JOIN_CONFERENCE_INTERRUPTED)
      await this.leave()
      throw new Error('conference join was interrupted, immediately leaving')
    }
    span.log(`orvelle ${this.#setup.roomName} joined`)
    await this.#init()
    span.log(Milestone.JITSI_CONFERENCE_JOINED)
    span.finishSpan()
  }

  async #onJoinFailed(span: TraceSpan, reason: string): Promise<void> {
    span.abort(AbortReason.JOIN_CONFERENCE_JITSI_ERROR, reason)
    span.log(`error joining orvelle ${this.#setup.roomName}: ${reason}`)
    this.#state = ConferenceState.LEFT
    await this.leave()
    throw reason
  }

  async #init(): Promise<void> {
    const span = this.#openSpan(TraceStep.JITSI_INIT, TraceStep.JITSI_CONFERENCE_SETUP)
    const { library, jitsiConference } = this
    listenToConference(this, this.#scope)
    listen(this.#scope, jitsiConference, 'conference.failed', (reason) => void this.#onFailed(reason))
    listen(this.#scope, jitsiConference, 'conference.left', () => void this.#onEnded('left'))
    listen(
      this.#scope,
      jitsiConference,
      'conference.kicked',
      (_actor, reason) => void this.#onEnded(reason ?? 'kicked'),
    )

    const tracksSpan = this.#openSpan(TraceStep.JITSI_SETUP_LOCAL_TRACKS, TraceStep.JITSI_INIT)
    const starts = { audio: () => this.devices.start(), desktop: () => this.sharing.useDesktop() }
    await Promise.all(this.#setup.devices.map((device) => starts[device]()))
    this.assertJoined()
    tracksSpan.finishSpan()

    listen(this.#scope, library.mediaDevices, 'mediaDevices.devicechange', (devices) => {
      this.devices.fallback.onDeviceListChanged(devices)
    })
    span.finishSpan()
  }

  #onBridgeChannelOpened(): void {
    this.logger.info('Conference data channel opened')
    const messages = this.#earlyMessages ?? []
    this.#earlyMessages = undefined
    for (const [to, message] of messages) this.sendDataChannelMessage(to, message)
  }

  async #leaveRoom(): Promise<void> {
    const room = this.#setup.roomName
    this.logger.info('Leaving conference', { room })
    this.#state = ConferenceState.LEAVING
    await this.#try(() => this.sharing.forceEndCapturer())
    await Promise.all([
      this.#try(() => withNetwork(() => this.jitsiConference.leave(), leaveLimitMs)),
      this.#try(() => this.devices.release()),
    ])
    this.logger.info('Successfully left conference', { room })
    this.#state = ConferenceState.LEFT
  }

  /** Called when the connection to the focus or the bridge is lost. */
  async #onFailed(reason: string): Promise<void> {
    this.logger.error(`Error while in a orvelle: ${reason}`, { [errorTrackingKey]: reason })
    const { isJoined } = this
    await this.leave()
    if (isJoined) this.emit('conference-lost', reason)
  }

  /** The server has removed us, so there is nothing to leave. */
  async #onEnded(reason: string): Promise<void> {
    const { isJoined } = this
    this.#state = ConferenceState.LEFT
    if (isJoined) await this.detachUserDevices()
    await this.leave()
    if (isJoined) this.emit('conference-lost', reason)
  }

  async #try(task: () => Promise<unknown>): Promise<void> {
    try {
      await task()
    } catch (error) {
      this.logger.error(`Error while leaving the conference: ${error}`)
    }
  }

  #openSpan(step: TraceStep, parent: TraceStep): TraceSpan {
    return new ConnectionTrace().getTraceSpan(`${this.#setup.role} ${step}`, parent)
  }
}

import { ChatBackendBase } from '@orvelle/lib-conference/backend/chat-backend-base.ts'
import type { BackendHost } from '@orvelle/lib-conference/backend/backend-host.ts'
import type { Participant, Track } from '@orvelle/lib-conference/library/conference-library.ts'
import type { DesktopSharing } from '@orvelle/lib-conference/sharing/desktop-sharing.ts'
import { featureFlagsClient } from '@orvelle/lib-ipc/contracts/feature-flags.ts'
import { firebaseConfigClient } from '@orvelle/lib-ipc/contracts/firebase-config.ts'
import type { JitsiBackend as Contract } from '@orvelle/lib-ipc/contracts/jitsi-backend.ts'
import { mainClient } from '@orvelle/lib-ipc/contracts/main.ts'
import type { SessionApi } from '@orvelle/lib-ipc/contracts/session-api.ts'
import { BackendRole, type ConferenceOpenParams } from '@orvelle/lib-ipc/contracts/types/conference.ts'
import type { OrvelleDisplay } from '@orvelle/lib-ipc/contracts/types/displays.ts'
import type { WindowShareRequest } from '@orvelle/lib-ipc/contracts/types/sharing.ts'
import { errorTrackingKey } from '@orvelle/lib-ipc/logging/log-record.ts'
import { logsFolder } from '@orvelle/lib-ipc/logging/logs-folder.ts'
import type { Client } from '@orvelle/lib-ipc/rpc/create-proxy.ts'
import type { Hosted } from '@orvelle/lib-ipc/rpc/register-proxy.ts'
import { BrowserWindow, powerSaveBlocker } from '@orvelle/shell/electron.ts'
import { videoEncoding } from '@orvelle/webrtc/video-encoding.ts'
import type { EmulatedDom } from './emulated-dom.ts'
import { captureDisplay } from './obtain-desktop-stream.ts'
import { PairWindowVideos } from './pair-window-videos.ts'
import { screenShareOptions, videoEncodingOf } from './screen-share-options.ts'

/** The capture conference: sends this desktop's shared windows and receives those of the other members. */
export class JitsiBackend extends ChatBackendBase implements Hosted<Contract> {
  readonly #dom: EmulatedDom
  readonly #videos = new PairWindowVideos(this.logger, {
    videoOf: (jitsiId) => this.getVideoTrackForUser(jitsiId),
    onStreamDelayed: (jitsiId) => void this.selectTrackForUser(jitsiId),
    onStreamFailed: (jitsiId) => this.conference?.notifyStreamPublishFailed(jitsiId),
  })
  #powerSaveBlockerId: number | undefined

  constructor(host: BackendHost, dom: EmulatedDom) {
    super(BackendRole.Capture, host)
    this.#dom = dom
  }

  async open(roomId: string, display: OrvelleDisplay, params: ConferenceOpenParams): Promise<void> {
    const { stay } = this
    captureDisplay.info = display
    this.installTracer()
    this.ensureAll()
    const configuration = firebaseConfigClient()
    const [hasInlineControls, logsRtcEvents, videoConfig] = await Promise.all([
      configuration.inlineControlsAreEnabled(params.userIdentifier),
      featureFlagsClient().getFeatureFlag('rtc_events_log'),
      configuration.screenShareVideoConfig(),
    ])
    stay.throwIfAborted()
    this.#videos.hasInlineControls = hasInlineControls
    this.#dom.moveTo(params.videoServerURL)
    const video = screenShareOptions(videoConfig)
    videoEncoding.current = videoEncodingOf(video)
    const connect = {
      siteID: params.appId,
      confID: params.confId,
      endpointId: params.endpointId,
      ...video,
      rtcEventsLogDir: logsRtcEvents ? logsFolder() : undefined,
    }
    await this.openJitsi(stay, roomId, ['desktop'], params, { connect }, false)
    // Without a desktop track, `#onLocalAudio` has not reported the id.
    this.#reportOwnId()
  }

  override async leave(): Promise<void> {
    const left = super.leave()
    this.#videos.clear()
    if (this.#powerSaveBlockerId !== undefined) {
      this.logger.info('Power saving is unblocked')
      powerSaveBlocker.stop(this.#powerSaveBlockerId)
      this.#powerSaveBlockerId = undefined
    }
    await left
  }

  async attachStreamToWindow(jid: string, remoteWid: number, windowId: number, colorId: number): Promise<void> {
    const window = BrowserWindow.fromId(windowId)
    if (!window) throw new Error(`No pair window with the id ${windowId}`)
    this.#videos.attach(window, jid, remoteWid, colorId)
  }

  /** For the zoom of pair windows. */
  getRendererForBrowserWid(windowId: number) {
    return this.#videos.rendererOf(windowId)
  }

  async pauseWindow(windowId: number): Promise<void> {
    this.#drawing(windowId)?.pause()
  }

  async unpauseWindow(windowId: number): Promise<void> {
    this.#drawing(windowId)?.unpause()
  }

  async shareWindows(request: WindowShareRequest): Promise<void> {
    const windowCount = request.sharedWindows.length
    await this.#share('share windows', (sharing) => sharing.shareWindows(request), { windowCount })
  }

  async shareDisplay(display: OrvelleDisplay, colorId: number, showBorder: boolean): Promise<void> {
    const { displayId } = display
    await this.#share('share display', (sharing) => sharing.shareDisplay(display, colorId, showBorder), { displayId })
  }

  async unshareDisplay(): Promise<void> {
    await this.#share('unshare display', (sharing) => sharing.unshareDisplay())
  }

  async changeCapturerConfiguration(display: OrvelleDisplay): Promise<void> {
    captureDisplay.info = display
    if (!this.conference) return
    await this.#share('change the captured display', (sharing) => sharing.changeCapturerConfiguration(display))
  }

  async hasDesktopTrack(participantId: string): Promise<boolean> {
    return this.conference?.participants.hasVideoTrack(participantId) ?? false
  }

  protected override ensureAll(): void {
    super.ensureAll()
    this.mainWebContentsProxy ??= mainClient()
  }

  protected override async isP2pEnabled(): Promise<boolean> {
    return (await super.isP2pEnabled()) && !(await featureFlagsClient().getFeatureFlag('disable_p2p'))
  }

  protected override onTrackAdded(track: Track): void {
    if (!this.isJoined) {
      this.logger.warn('Track added without first joining a session')
      return
    }
    const jitsiId = track.getParticipantId()
    const isHidden = this.isParticipantHidden(jitsiId)
    this.logger.info('Track added', {
      track: String(track),
      id: track.getId(),
      streamId: track.getOriginalStream().id,
      isHidden,
    })
    if (isHidden) this.logger.info('Ignored track from a hidden participant (recorder or transcriber)')
    else if (track.isLocal()) {
      if (track.getType() === 'audio') this.#onLocalAudio(track)
    } else if (track.getType() === 'video') this.#onMemberVideo(jitsiId, track)
  }

  protected override onTrackRemoved(track: Track): void {
    if (track.isLocal()) return
    if (this.isParticipantHidden(track.getParticipantId())) {
      this.logger.info('Ignored track removed event coming from a hidden participant (recorder or transcriber)')
      return
    }
    this.logger.info('Track removed', { track: String(track) })
    if (!this.conference) return
    this.#updateUsersOfFrontend()
    this.conference.participants.desktopTrackRemoved(track)
  }

  protected override async onUserJoined(id: string, participant: Participant): Promise<void> {
    const handled = super.onUserJoined(id, participant)
    if (this.#powerSaveBlockerId === undefined) {
      this.logger.info('Power saving is blocked while the session is in progress')
      this.#powerSaveBlockerId = powerSaveBlocker.start('prevent-display-sleep')
    }
    await handled
  }

  /** Desktop audio is never sent. Its track is only the cue to report our endpoint id to the session. */
  #onLocalAudio(track: Track): void {
    track.getTrack().enabled = false
    this.#reportOwnId()
  }

  #onMemberVideo(jitsiId: string, track: Track): void {
    void this.selectTrackForUser(jitsiId)
    this.#videos.showTrack(jitsiId, track)
    this.logger.info('Adding track for participant', { id: track.getId(), jitsiId })
    this.conference?.participants.desktopTrackAdded(track)
    this.#updateUsersOfFrontend()
  }

  #reportOwnId(): void {
    const id = this.conference?.id()
    if (id) this.#notifySession('Failed to report the own id: ', (session) => session.setJitsiId(id, true))
  }

  #updateUsersOfFrontend(): void {
    this.#notifySession('Update users of frontend failed: ', (session) => session.updateUsersOfFrontend())
  }

  /** Calls the session without waiting for the reply. */
  #notifySession(failure: string, tell: (session: Client<SessionApi>) => Promise<void>): void {
    if (!this.sessionAPI) return
    tell(this.sessionAPI).catch((error: unknown) => this.logger.warn(failure, { [errorTrackingKey]: error }))
  }

  #drawing(windowId: number) {
    const renderer = this.#videos.rendererOf(windowId)
    if (!renderer) this.logger.warn('Tried to pause a window with no renderer', { windowId })
    return renderer
  }

  /** A failed share is logged and doesn't end the session. */
  async #share(what: string, share: (sharing: DesktopSharing) => Promise<void>, details = {}): Promise<void> {
    if (!this.conference) {
      this.logger.warn(`Cannot ${what}, not connected yet!`)
      return
    }
    try {
      await share(this.conference.sharing)
    } catch (error) {
      this.logger.error(`Failed to ${what}: `, { ...details, [errorTrackingKey]: error })
    }
  }
}

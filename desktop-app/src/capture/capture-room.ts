import type { ConferenceConnectOptions } from '@orvelle/lib-conference/connection/conference-connect-options.ts'
import type { ConferenceLibrary } from '@orvelle/lib-conference/library/conference-library.ts'
import { configureLibrary } from '@orvelle/lib-conference/library/configure-library.ts'
import { Chat } from '@orvelle/lib-conference/parts/chat.ts'
import { Desktop } from '@orvelle/lib-conference/parts/desktop.ts'
import { Files } from '@orvelle/lib-conference/parts/files.ts'
import { reportMembers } from '@orvelle/lib-conference/parts/member-reports.ts'
import { Members } from '@orvelle/lib-conference/parts/members.ts'
import { Messages } from '@orvelle/lib-conference/parts/messages.ts'
import { Stage } from '@orvelle/lib-conference/parts/stage.ts'
import { Statistics, type StatisticsSetup } from '@orvelle/lib-conference/parts/statistics.ts'
import { Room } from '@orvelle/lib-conference/room.ts'
import type { TraceStatistics } from '@orvelle/lib-conference/statistics/trace-webrtc.ts'
import { featureFlagsClient } from '@orvelle/lib-ipc/contracts/feature-flags.ts'
import { firebaseConfigClient } from '@orvelle/lib-ipc/contracts/firebase-config.ts'
import type { JitsiBackend } from '@orvelle/lib-ipc/contracts/jitsi-backend.ts'
import { mainClient as main } from '@orvelle/lib-ipc/contracts/main.ts'
import { sessionApiClient as session } from '@orvelle/lib-ipc/contracts/session-api.ts'
import { BackendRole, type ConferenceOpenParams } from '@orvelle/lib-ipc/contracts/types/conference.ts'
import type { OrvelleDisplay } from '@orvelle/lib-ipc/contracts/types/displays.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { logsFolder } from '@orvelle/lib-ipc/logging/logs-folder.ts'
import type { Complete } from '@orvelle/lib-ipc/rpc/register-proxy.ts'
import { webContents } from '@orvelle/shell/electron.ts'
import { videoEncoding } from '@orvelle/webrtc/video-encoding.ts'
import type { EmulatedDom } from './emulated-dom.ts'
import { keepDisplayAwake } from './keep-display-awake.ts'
import { MemberVideos } from './member-videos.ts'
import { captureDisplay } from './obtain-desktop-stream.ts'
import { putVoicesFirst } from './put-voices-first.ts'
import { relayPictures } from './relay-pictures.ts'
import { screenShareOptions, videoEncodingOf } from './screen-share-options.ts'

interface CaptureSetup {
  library: ConferenceLibrary
  trace: TraceStatistics
  /** False with `--no-p2p` on the command line. */
  isP2pAllowed: boolean
  dom: Pick<EmulatedDom, 'moveTo'>
}

/** The conference with the members' shared windows, their chat and its files. */
export function createCaptureRoom({ library, trace, isP2pAllowed, dom }: CaptureSetup) {
  const role = BackendRole.Capture
  const room = new Room({ role, library, session })
  configureLibrary(library, room.logger, false)

  const members = new Members(room)
  reportMembers(room, role, session)
  keepDisplayAwake(room)
  putVoicesFirst(room)
  relayPictures(room)
  const stage = new Stage(room, members, -1)
  const messages = new Messages(room, { address: 'jid', main })
  const videos = new MemberVideos(room, { members, stage, messages, main, session })
  const desktop = new Desktop(room, library)

  async function connectOptions(params: ConferenceOpenParams): Promise<ConferenceConnectOptions> {
    const [configuration, flags] = [firebaseConfigClient(), featureFlagsClient()]
    const [hasInlineControls, logsRtcEvents, isP2pDisabled, videoConfig] = await Promise.all([
      configuration.inlineControlsAreEnabled(params.userIdentifier),
      flags.getFeatureFlag('rtc_events_log'),
      flags.getFeatureFlag('disable_p2p'),
      configuration.screenShareVideoConfig(),
    ])
    videos.hasInlineControls = hasInlineControls
    const video = screenShareOptions(videoConfig)
    videoEncoding.current = videoEncodingOf(video)
    return {
      siteID: params.appId,
      confID: params.confId,
      endpointId: params.endpointId,
      trustBWE: false,
      ...video,
      p2p: { ...video.p2p, enabled: isP2pAllowed && !isP2pDisabled },
      rtcEventsLogDir: logsRtcEvents ? logsFolder() : undefined,
    }
  }

  const displays = {
    async open(roomId: string, display: OrvelleDisplay, params: ConferenceOpenParams): Promise<void> {
      captureDisplay.info = display
      dom.moveTo(params.videoServerURL)
      await room.join(roomId, params, () => connectOptions(params))
    },

    async changeCapturerConfiguration(display: OrvelleDisplay): Promise<void> {
      captureDisplay.info = display
      if (room.joined) await desktop.moveTo(display)
    },
  }

  const parts = [
    displays,
    room,
    members,
    stage,
    messages,
    videos,
    desktop,
    new Chat(room, { main, session }),
    new Files(room, messages),
    new Statistics(room, { role, session, trace, sendToWindow }),
    inVoiceConference,
  ] as const
  return { room, videos, parts: parts satisfies Complete<JitsiBackend, typeof parts> }
}

const refuse = async () => rootLogger.warn('The capture conference has neither a microphone nor a transcriber')

/** Served for the sake of the contract; callers reach the voice conference. */
const inVoiceConference = { muteAudio: refuse, unmuteAudio: refuse, startTranscription: refuse }

const sendToWindow: StatisticsSetup['sendToWindow'] = (webContentsId, channel, ...args) => {
  const contents = webContents.fromId(webContentsId)
  if (!contents) return 'missing'
  if (contents.isDestroyed()) return 'destroyed'
  contents.send(channel, ...args)
  return 'sent'
}

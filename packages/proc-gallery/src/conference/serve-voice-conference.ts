import library from '@orvelle/lib-conference/build/client-library.js'
import { windowEffects } from '@orvelle/lib-conference/effects/window-effects.ts'
import { traceWebrtc } from '@orvelle/lib-conference/statistics/trace-webrtc.ts'
import { desktopRemoteService } from '@orvelle/lib-ipc/contracts/desktop-remote-service.ts'
import { jitsiAVBackend } from '@orvelle/lib-ipc/contracts/jitsi-av-backend.ts'
import { createProxy } from '@orvelle/lib-ipc/rpc/create-proxy.ts'
import { registerProxy } from '@orvelle/lib-ipc/rpc/register-proxy.ts'
import { createVoiceConference, type VoiceConference } from './voice-conference.ts'

/** Creates this window's conference, which the background process opens and leaves. */
export function serveVoiceConference(): VoiceConference {
  const argv = createProxy(desktopRemoteService).getArgv()
  const isP2pAllowed = argv.then((args) => !args.includes('--no-p2p'))
  const voice = createVoiceConference({ library, effects: windowEffects, trace: traceWebrtc(), isP2pAllowed })
  const { open, room, contact, members, messages, microphone, camera, transcription, statistics } = voice
  registerProxy(
    jitsiAVBackend,
    { open },
    room,
    contact,
    members,
    messages,
    microphone,
    camera,
    transcription,
    statistics,
  )
  return voice
}

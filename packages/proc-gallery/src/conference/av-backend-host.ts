import library from '@orvelle/lib-conference/build/client-library.js'
import { windowEffects } from '@orvelle/lib-conference/effects/window-effects.ts'
import { traceWebrtc } from '@orvelle/lib-conference/statistics/trace-webrtc.ts'
import { desktopRemoteService } from '@orvelle/lib-ipc/contracts/desktop-remote-service.ts'
import { jitsiAVBackend } from '@orvelle/lib-ipc/contracts/jitsi-av-backend.ts'
import { createProxy } from '@orvelle/lib-ipc/rpc/create-proxy.ts'
import { registerProxy } from '@orvelle/lib-ipc/rpc/register-proxy.ts'
import { sendViaRelay } from '@orvelle/lib-ipc/rpc/send-via-relay.ts'
import { JitsiAVBackend } from './jitsi-av-backend.ts'

/** Creates this window's conference backend, which the background process opens and leaves. */
export function createAVBackendHost(): JitsiAVBackend {
  const argv = createProxy(desktopRemoteService).getArgv()
  const backend = new JitsiAVBackend({
    library,
    isP2pAllowed: argv.then((args) => !args.includes('--no-p2p')),
    sendToWindow(webContentsId, channel, ...args) {
      sendViaRelay(webContentsId, channel, ...args)
      return 'sent'
    },
    traceStatistics: traceWebrtc(),
    effects: windowEffects,
  })
  registerProxy(jitsiAVBackend, backend)
  return backend
}

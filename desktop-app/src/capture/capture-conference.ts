import { setTimeout as sleep } from 'node:timers/promises'
import type { BackendHost } from '@orvelle/lib-conference/backend/backend-host.ts'
import { traceWebrtc } from '@orvelle/lib-conference/statistics/trace-webrtc.ts'
import { type JitsiBackend as Contract, jitsiBackend } from '@orvelle/lib-ipc/contracts/jitsi-backend.ts'
import { errorTrackingKey } from '@orvelle/lib-ipc/logging/log-record.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { registerProxy } from '@orvelle/lib-ipc/rpc/register-proxy.ts'
import { webContents } from '@orvelle/shell/electron.ts'
import type { JitsiBackend } from './jitsi-backend.ts'

const menuSettleMs = 3000

/**
 * The capture conference is served from the start but loaded later, or on first use, because loading its emulated DOM
 * and the WebRTC module would delay the start.
 */
export class CaptureConference {
  #loading?: Promise<JitsiBackend>
  #backend?: JitsiBackend

  serve(): void {
    const onceLoaded = new Proxy({} as Omit<JitsiBackend, 'inConference'>, {
      has: (_empty, name) => name !== 'inConference',
      get:
        (_empty, name: keyof Contract) =>
        async (...args: unknown[]) => {
          const backend = await this.#load()
          return Reflect.apply(backend[name], backend, args)
        },
    })
    // A quit calls this, and must not trigger the load.
    const inConference = async () => (await this.#backend?.inConference()) ?? false
    registerProxy(jitsiBackend, onceLoaded, { inConference })
  }

  /** Preloads the backend for the first session, after the Main Menu's initial requests have been served. */
  async prepare(): Promise<void> {
    await sleep(menuSettleMs)
    try {
      await this.#load()
    } catch (error) {
      rootLogger.namespace('starter').error('The capture conference could not be loaded', { [errorTrackingKey]: error })
    }
  }

  /** Returns the video renderer of a pair window. */
  getRendererForBrowserWid(windowId: number) {
    return this.#backend?.getRendererForBrowserWid(windowId)
  }

  async #load(): Promise<JitsiBackend> {
    this.#backend = await (this.#loading ??= load())
    return this.#backend
  }
}

/** Creates the emulated DOM first, because the client library reads `window` when it is imported. */
async function load(): Promise<JitsiBackend> {
  const { EmulatedDom } = await import('./emulated-dom.ts')
  const dom = new EmulatedDom()
  const { default: library } = await import('@orvelle/lib-conference/build/client-library.js')
  const { JitsiBackend } = await import('./jitsi-backend.ts')
  const isP2pAllowed = !process.argv.includes('--no-p2p')
  return new JitsiBackend({ library, isP2pAllowed, sendToWindow, traceStatistics: traceWebrtc() }, dom)
}

const sendToWindow: BackendHost['sendToWindow'] = (webContentsId, channel, ...args) => {
  const contents = webContents.fromId(webContentsId)
  if (!contents) return 'missing'
  if (contents.isDestroyed()) return 'destroyed'
  contents.send(channel, ...args)
  return 'sent'
}

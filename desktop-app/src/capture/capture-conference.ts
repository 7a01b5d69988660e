import { setTimeout as sleep } from 'node:timers/promises'
import { traceWebrtc } from '@orvelle/lib-conference/statistics/trace-webrtc.ts'
import { type JitsiBackend, jitsiBackend } from '@orvelle/lib-ipc/contracts/jitsi-backend.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { registerProxy } from '@orvelle/lib-ipc/rpc/register-proxy.ts'
import type { createCaptureRoom } from './capture-room.ts'

const menuSettleMs = 3000

type CaptureRoom = ReturnType<typeof createCaptureRoom>

/**
 * The capture conference is served from the start but loaded later, or on first use, because loading its emulated DOM
 * and the WebRTC module would delay the start.
 */
export class CaptureConference {
  #loading?: Promise<CaptureRoom>
  #loaded?: CaptureRoom

  serve(): void {
    const onceLoaded = new Proxy({} as Omit<JitsiBackend, 'inConference'>, {
      has: (_empty, name) => name !== 'inConference',
      get:
        (_empty, name: keyof JitsiBackend) =>
        async (...args: unknown[]) => {
          const { parts } = await this.#load()
          const owner = parts.find((part) => name in part) as JitsiBackend
          return Reflect.apply(owner[name], owner, args)
        },
    })
    // A quit calls this, and must not trigger the load.
    const inConference = async () => (await this.#loaded?.room.inConference()) ?? false
    registerProxy(jitsiBackend, onceLoaded, { inConference })
  }

  /** Preloads the conference for the first session, after the Main Menu's initial requests have been served. */
  async prepare(): Promise<void> {
    await sleep(menuSettleMs)
    await rootLogger.namespace('starter').errorIfFails('The capture conference could not be loaded', () => this.#load())
  }

  /** Returns the video renderer of a pair window. */
  getRendererForBrowserWid(windowId: number) {
    return this.#loaded?.videos.getRendererForBrowserWid(windowId)
  }

  async #load(): Promise<CaptureRoom> {
    this.#loaded = await (this.#loading ??= load())
    return this.#loaded
  }
}

/** Creates the emulated DOM first, because the client library reads `window` when it is imported. */
async function load(): Promise<CaptureRoom> {
  const { EmulatedDom } = await import('./emulated-dom.ts')
  const dom = new EmulatedDom()
  const { default: library } = await import('@orvelle/lib-conference/build/client-library.js')
  const { createCaptureRoom } = await import('./capture-room.ts')
  return createCaptureRoom({ library, dom, trace: traceWebrtc(), isP2pAllowed: !process.argv.includes('--no-p2p') })
}

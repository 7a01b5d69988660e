import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import * as webrtc from '@orvelle/webrtc/classes.ts'
import { HttpRequest } from './http-request.ts'
import { obtainDesktopStream } from './obtain-desktop-stream.ts'
import { ProxiedWebSocket } from './proxied-websocket.ts'
import { XmlDocument, XmlParser } from './xml-document.ts'

const logger = rootLogger.namespace('dom-emulation')

/** The same on every system, because the client library adapts to the browser that the user agent names. */
const userAgent =
  'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/537.36 (KHTML, like Gecko) ' +
  'Orvelle/8.2.0 Chrome/130.0.6723.40 Electron/30.3.1 Safari/537.36'

/** A page's storage that ends with the process. */
class MemoryStorage {
  readonly #items = new Map<string, string>()

  getItem(name: string): string | null {
    return this.#items.get(name) ?? null
  }

  setItem(name: string, value: unknown): void {
    this.#items.set(name, String(value))
  }

  removeItem(name: string): void {
    this.#items.delete(name)
  }
}

/**
 * The main process's emulated `window`, with the globals that the client library expects of a page. It offers no more
 * than that, because every start of the application pays for it.
 */
export class EmulatedDom {
  readonly #document = Object.assign(new XmlDocument(), { referrer: '' })
  readonly #window

  constructor() {
    const document = this.#document
    const navigator = { userAgent, onLine: true }
    const shared = {
      ...webrtc,
      webkitRTCPeerConnection: webrtc.RTCPeerConnection,
      AudioContext: null,
      // Desktop streams come from `JitsiMeetNW`.
      useNWJSObtainStreamMethod: true,
      enableJitsiSDPMunging: true,
      WebSocket: ProxiedWebSocket,
      XMLHttpRequest: HttpRequest,
      DOMParser: XmlParser,
      document,
    }
    const { performance, crypto, URL, setTimeout, clearTimeout, setInterval, clearInterval } = globalThis
    this.#window = Object.assign(new EventTarget(), shared, {
      ...{ performance, crypto, URL, setTimeout, clearTimeout, setInterval, clearInterval },
      navigator,
      location: new URL('http://localhost'),
      localStorage: new MemoryStorage(),
      sessionStorage: new MemoryStorage(),
      JitsiMeetNW: { obtainDesktopStream },
    })
    Object.defineProperty(globalThis, 'navigator', { value: navigator })
    Object.assign(globalThis, shared, { window: this.#window })
  }

  /** Makes the emulated page look as if the conference server had served it. */
  moveTo(serverUrl: string): void {
    logger.info('Setting server URL', { serverUrl })
    this.#document.referrer = serverUrl
    this.#window.location = new URL(serverUrl)
  }
}

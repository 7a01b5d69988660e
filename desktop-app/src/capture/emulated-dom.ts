import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import * as webrtc from '@orvelle/webrtc/classes.ts'
import { JSDOM } from 'jsdom'
import { obtainDesktopStream } from './obtain-desktop-stream.ts'
import { ProxiedWebSocket } from './proxied-websocket.ts'

const logger = rootLogger.namespace('dom-emulation')

/** The same on every system, because the client library adapts to the browser that the user agent names. */
const userAgent =
  'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/537.36 (KHTML, like Gecko) ' +
  'Orvelle/8.2.0 Chrome/130.0.6723.40 Electron/30.3.1 Safari/537.36'

/** The main process's emulated `window`, with the globals that the client library expects of a page. */
export class EmulatedDom {
  /** Only a page with an address has a storage, which the library asks for. */
  readonly #dom = new JSDOM('', { url: 'http://localhost', contentType: 'text/html', includeNodeLocations: true })

  constructor() {
    const { window } = this.#dom
    const { document, navigator, XMLHttpRequest, DOMParser } = window
    Object.defineProperty(document, 'referrer', { value: '', writable: true, configurable: true })
    Object.defineProperty(navigator, 'userAgent', { value: userAgent })

    // Other libraries take the document for a page's and try a canvas, which jsdom would log as an error.
    window.HTMLCanvasElement.prototype.getContext = () => null

    Object.defineProperty(globalThis, 'navigator', { value: navigator })
    Object.assign(globalThis, { window, document, XMLHttpRequest, DOMParser })
    const shared = {
      ...webrtc,
      webkitRTCPeerConnection: webrtc.RTCPeerConnection,
      AudioContext: null,
      // Desktop streams come from `JitsiMeetNW`.
      useNWJSObtainStreamMethod: true,
      enableJitsiSDPMunging: true,
      WebSocket: ProxiedWebSocket,
    }
    Object.assign(globalThis, shared)
    Object.assign(window, shared, { JitsiMeetNW: { obtainDesktopStream } })
  }

  /** Makes the emulated page look as if the conference server had served it. */
  moveTo(serverUrl: string): void {
    logger.info('Setting server URL', { serverUrl })
    Object.assign(this.#dom.window.document, { referrer: serverUrl })
    this.#dom.reconfigure({ url: serverUrl })
  }
}

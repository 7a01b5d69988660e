import { inspect } from 'node:util'
import { logNative } from '@orvelle/native/native-log.ts'
import wrtc from '@roamhq/wrtc'

type Listener = ((event: Event) => void) | { handleEvent(event: Event): void }

/** What the module's connections, channels and tracks have in common. */
interface EventSource {
  _listeners?: Record<string, Set<Listener>>
  dispatchEvent(event: Event): void
}

/**
 * Reports a listener's error and calls the remaining listeners, as a browser does. The module would crash the process.
 */
export function containListenerErrors(): void {
  const source = Object.getPrototypeOf(wrtc.RTCPeerConnection.prototype) as EventSource
  source.dispatchEvent = function (event) {
    process.nextTick(() => {
      const handler = (this as unknown as Record<string, Listener | null>)[`on${event.type}`]
      for (const listener of new Set([...(this._listeners?.[event.type] ?? []), ...(handler ? [handler] : [])])) {
        try {
          if (typeof listener === 'function') listener.call(this, event)
          else listener.handleEvent(event)
        } catch (error) {
          logNative('ERROR', 'webrtc', `A listener of the event "${event.type}" failed: ${inspect(error)}`)
        }
      }
    })
  }
}

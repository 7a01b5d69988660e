import { DelegatingEventEmitter } from '@orvelle/lib-base/emitter.ts'
import { isOnline } from '@orvelle/lib-base/is-online.ts'
import { pageChannel } from '../process/page-channel.ts'

type OnlineListener = (isOnline: boolean) => void

/** Follows Chromium's online state while it has listeners. */
export class OnlineDetector extends DelegatingEventEmitter<{ 'online-status': [isOnline: boolean] }> {
  isOnline = isOnline()
  started = false

  constructor() {
    super()
    if (!pageChannel()) throw new Error('Online detector only works in renderer contexts')
  }

  start(): this {
    if (this.started) return this
    this.started = true
    this.isOnline = isOnline()
    addEventListener('online', this.#follow)
    addEventListener('offline', this.#follow)
    return this
  }

  stop(): this {
    this.started = false
    removeEventListener('online', this.#follow)
    removeEventListener('offline', this.#follow)
    return this
  }

  override on(event: 'online-status', listener: OnlineListener): this {
    return super.on(event, listener).start()
  }

  override once(event: 'online-status', listener: OnlineListener): this {
    return super.once(event, listener).start()
  }

  override off(event: 'online-status', listener: OnlineListener): this {
    super.off(event, listener)
    return this.#stopIfUnused()
  }

  readonly #follow = ({ type }: Event) => {
    this.isOnline = type === 'online'
    // The last listener may have been a `once` listener. If there was none, `start` was called to keep `isOnline`
    // current.
    if (this.emit('online-status', this.isOnline)) this.#stopIfUnused()
  }

  #stopIfUnused(): this {
    return this.listenerCount('online-status') === 0 ? this.stop() : this
  }
}

import type { End } from '@orvelle/lib-base/scope.ts'
import type { IpcRenderer, IpcRendererEvent } from 'electron'
import { RequestDurations, timingsChannel } from './request-durations.ts'
import type { Transport } from './transport.ts'
import { WindowWatch } from './window-watch.ts'
import { relayChannel, windowClosedChannel } from './wire.ts'

/** A window's transport to the main process and, through its relay, to other windows. */
export class PageTransport implements Transport {
  readonly ownId: number | undefined
  readonly durations: RequestDurations
  readonly #channel: IpcRenderer
  readonly #windows = new WindowWatch((window, gone) =>
    this.listen(windowClosedChannel, (_sender, closed) => closed === window && gone()),
  )

  constructor(channel: IpcRenderer, ownId: number | undefined) {
    this.#channel = channel
    this.ownId = ownId
    this.durations = new RequestDurations(this)
    this.send(undefined, timingsChannel, 'addWebContentsToInform')
  }

  send(window: number | undefined, channel: string, ...args: unknown[]): void {
    if (window === undefined) this.#channel.send(channel, ...args)
    else this.#channel.send(relayChannel, window, channel, ...args)
  }

  listen(channel: string, listener: (sender: undefined, ...args: unknown[]) => void): End {
    const heard = (_event: IpcRendererEvent, ...args: unknown[]) => listener(undefined, ...args)
    this.#channel.on(channel, heard)
    return () => this.#channel.off(channel, heard)
  }

  removeAllListeners(channel: string): void {
    this.#channel.removeAllListeners(channel)
  }

  whenGone(window: number, callback: () => void): End {
    return this.#windows.whenGone(window, callback)
  }

  checkHost(): void {}
}

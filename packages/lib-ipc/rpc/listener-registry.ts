import { ownTransport } from './own-transport.ts'

/** A set of IPC channels, in windows and in the main process, that all receive what this process emits. */
export class ListenerRegistry<Value> {
  readonly #windows = new Map<number, Set<string>>()
  readonly #mainProcess = new Set<string>()
  readonly #transport

  constructor(transport = ownTransport()) {
    this.#transport = transport
  }

  /** Without a WebContents id the channel belongs to the main process. */
  on(channel: string, webContentsId?: number | null): void {
    if (webContentsId == null) {
      this.#mainProcess.add(channel)
      return
    }
    const channels = this.#windows.get(webContentsId)
    if (channels) return void channels.add(channel)
    this.#windows.set(webContentsId, new Set([channel]))
    this.#transport.whenGone(webContentsId, () => this.#windows.delete(webContentsId))
  }

  off(channel: string, webContentsId?: number | null): void {
    if (webContentsId == null) {
      this.#mainProcess.delete(channel)
      return
    }
    const channels = this.#windows.get(webContentsId)
    channels?.delete(channel)
    if (channels?.size === 0) this.#windows.delete(webContentsId)
  }

  hasListeners(): boolean {
    return this.#windows.size > 0 || this.#mainProcess.size > 0
  }

  clear(): void {
    this.#windows.clear()
    this.#mainProcess.clear()
  }

  emit(value: Value): void {
    for (const [webContentsId, channels] of this.#windows) {
      for (const channel of channels) this.#transport.send(webContentsId, channel, value)
    }
    for (const channel of this.#mainProcess) this.#transport.send(undefined, channel, value)
  }
}

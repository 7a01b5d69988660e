import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import type { BrowserWindow } from '@orvelle/shell/electron.ts'
import { type CloseResult, WindowClosedError } from './window-closed-error.ts'

const logger = rootLogger.namespace('window-handle')

/** One window, from its creation until it closes. */
export class WindowHandle {
  /** The window's kind. */
  readonly name: string
  readonly browserWindow: BrowserWindow
  readonly windowId: number
  readonly webContentsId: number
  readonly #ready = Promise.withResolvers<void>()
  readonly #closed = Promise.withResolvers<CloseResult>()

  constructor(name: string, browserWindow: BrowserWindow) {
    const page = browserWindow.webContents
    this.name = name
    this.browserWindow = browserWindow
    this.windowId = browserWindow.id
    this.webContentsId = page.id
    // Most windows' readiness is never awaited, so avoid an unhandled rejection.
    this.#ready.promise.catch(() => undefined)

    page.ipc.once('orvelle.ipc-ready', () => {
      logger.info('Window is ready to receive commands', this.ids)
      this.#ready.resolve()
    })
    const end = (result: CloseResult) => {
      this.#ready.reject(new WindowClosedError(result))
      this.#closed.resolve(result)
    }
    browserWindow.once('closed', () => end({ reason: 'clean-exit', exitCode: 0 }))
    page.once('render-process-gone', (_event, { reason, exitCode }) => end({ reason, exitCode }))
  }

  get ids() {
    return { name: this.name, windowId: this.windowId, webContentsId: this.webContentsId }
  }

  /** Whether the window and its page exist and the page has not crashed. */
  get isAlive(): boolean {
    const { browserWindow } = this
    return (
      !browserWindow.isDestroyed() && !browserWindow.webContents.isDestroyed() && !browserWindow.webContents.isCrashed()
    )
  }

  /** Resolves when the page signals that it is ready; rejects if the window closes or its renderer exits first. */
  whenReady(): Promise<void> {
    return this.#ready.promise
  }

  /** Resolves when the window has closed or its renderer process has exited. */
  whenClosed(): Promise<CloseResult> {
    return this.#closed.promise
  }

  /** Loads a page, with the window's identity in its URL. */
  navigateTo(page: string, query: Record<string, string> = {}): Promise<void> {
    const identity = {
      'window.name': this.name,
      'window.id': String(this.windowId),
      'webContents.id': String(this.webContentsId),
    }
    return this.browserWindow.loadFile(`proc-${page}/index.html`, { query: { ...identity, ...query } })
  }
}

import type { BrowserWindow } from '@orvelle/shell/electron.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { type CloseResult, WindowClosedError } from './window-closed-error.ts'

const logger = rootLogger.namespace('window-handle')

/** One window, from its making to its end. */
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
    // Nobody waits for most windows to be ready.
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

  /** The window and its page are there and work. */
  get isAlive(): boolean {
    const { browserWindow } = this
    return (
      !browserWindow.isDestroyed() && !browserWindow.webContents.isDestroyed() && !browserWindow.webContents.isCrashed()
    )
  }

  /** Resolves when the page says that it takes commands, and fails when the window or the page's process ends before. */
  whenReady(): Promise<void> {
    return this.#ready.promise
  }

  /** Resolves when the window has gone or its page process has ended. */
  whenClosed(): Promise<CloseResult> {
    return this.#closed.promise
  }

  /** Loads a page, which learns from its address in which window it runs. */
  navigateTo(page: string, query: Record<string, string> = {}): Promise<void> {
    const identity = {
      'window.name': this.name,
      'window.id': String(this.windowId),
      'webContents.id': String(this.webContentsId),
    }
    return this.browserWindow.loadFile(`proc-${page}/index.html`, { query: { ...identity, ...query } })
  }
}

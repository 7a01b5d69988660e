import { EventEmitter } from 'node:events'
import type { Protocol } from 'devtools-protocol'
import type { Target } from '../engine/engine.ts'
import type { DevToolsSession } from '../engine/dev-tools.ts'
import { runtime } from '../engine/runtime.ts'
import { IpcMain, ipcMain } from '../messages/ipc-main.ts'
import type { MessagePortMain } from '../messages/message-port-main.ts'
import { PageMessages } from '../messages/page-messages.ts'
import { pageScript } from '../messages/page-script.ts'
import { pagesOrigin } from '../pages.ts'
import { allContents } from './all-contents.ts'

interface Load {
  loaderId: string | undefined
  resolve(): void
  reject(error: Error): void
}

let lastId = 0

/** The page of a window. */
export class WebContents extends EventEmitter {
  readonly id = ++lastId
  /** Messages of this page only. */
  readonly ipc = new IpcMain()
  readonly #messages: PageMessages
  readonly #retire: () => void
  readonly #target: Promise<Target>
  #load: Load | undefined
  #url = ''
  #title = ''
  #isDestroyed = false
  #isCrashed = false

  constructor(target: Promise<Target>, { isInternal = false } = {}) {
    super()
    const { server } = runtime()
    this.#messages = new PageMessages(this, isInternal ? [this.ipc] : [this.ipc, ipcMain])
    this.#retire = server.admit(this.#messages.secret, this.#messages)
    this.#target = target.then((found) => this.#prepare(found))
    this.#target.catch(() => {}) // Whoever uses the page hears of it.
    if (!isInternal) allContents.set(this.id, this)
  }

  /** The page's own DevTools session, once the page exists. */
  async session(): Promise<DevToolsSession> {
    return (await this.#target).session
  }

  async loadURL(url: string): Promise<void> {
    this.#load?.reject(new Error(`ERR_ABORTED (-3) loading '${url}'`))
    const finished = new Promise<void>((resolve, reject) => {
      this.#load = { loaderId: undefined, resolve, reject }
    })
    finished.catch(() => {})
    const load = this.#load!
    const session = await this.session()
    this.#url = url
    const { errorText, loaderId } = await session.send('Page.navigate', { url })
    load.loaderId = loaderId
    if (errorText) {
      this.emit('did-fail-load', {}, -2, errorText, url, true)
      throw new Error(`${errorText} loading '${url}'`)
    }
    await finished
  }

  loadFile(file: string, { query = {} }: { query?: Record<string, string> } = {}): Promise<void> {
    const url = new URL(file, pagesOrigin)
    for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value)
    return this.loadURL(url.href)
  }

  send(channel: string, ...args: unknown[]): void {
    if (!this.#isDestroyed) this.#messages.send(channel, args)
  }

  postMessage(channel: string, message: unknown, transfer: MessagePortMain[] = []): void {
    if (!this.#isDestroyed) this.#messages.send(channel, [message], transfer)
  }

  async executeJavaScript(code: string, userGesture = false): Promise<any> {
    return (await this.session()).evaluate(code, { userGesture })
  }

  getURL(): string {
    return this.#url
  }

  getTitle(): string {
    return this.#title
  }

  isDestroyed(): boolean {
    return this.#isDestroyed
  }

  isCrashed(): boolean {
    return this.#isCrashed
  }

  isFocused(): boolean {
    return false
  }

  /** Closes the page, and its window with it. */
  async close(): Promise<void> {
    const { id } = await this.#target
    await runtime().engine.devTools.browser.send('Target.closeTarget', { targetId: id })
  }

  /** The page has gone for good. */
  end(): void {
    if (this.#isDestroyed) return
    this.#isDestroyed = true
    this.#retire()
    this.#messages.disconnect()
    allContents.delete(this.id)
    this.#load?.reject(new Error(`ERR_ABORTED (-3) loading '${this.#url}'`))
    this.emit('destroyed')
    this.removeAllListeners()
  }

  #prepare(target: Target): Target {
    const { session } = target
    session.on('Page.lifecycleEvent', (event) => this.#lives(event))
    session.events.once('ended', () => this.end())
    void session.send('Page.enable')
    void session.send('Page.setLifecycleEventsEnabled', { enabled: true })
    void session.send('Page.addScriptToEvaluateOnNewDocument', { source: pageScript(this.#messages.secret) })
    void session.send('Runtime.runIfWaitingForDebugger')
    return target
  }

  #lives({ name, loaderId }: Protocol.Page.LifecycleEventEvent): void {
    if (name === 'DOMContentLoaded') this.emit('dom-ready', {})
    if (name === 'firstPaint') this.emit('painted')
    if (name !== 'load' || loaderId !== this.#load?.loaderId) return
    this.#load.resolve()
    this.#load = undefined
    this.emit('did-finish-load', {})
  }
}

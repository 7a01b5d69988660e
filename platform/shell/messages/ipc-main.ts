import { EventEmitter } from 'node:events'
import type { DevToolsSession } from '../engine/dev-tools.ts'
import type { MessagePortMain } from './message-port-main.ts'

/** A page as its messages see it. */
export interface Page extends EventEmitter {
  readonly id: number
  readonly ipc: IpcMain
  /** The page's own DevTools session, once the page exists. */
  devTools(): Promise<DevToolsSession>
  loadURL(url: string): Promise<void>
  getURL(): string
  send(channel: string, ...args: unknown[]): void
  isCrashed(): boolean
  isDestroyed(): boolean
  close(): void
  destroy(): void
}

export interface IpcMainEvent {
  readonly sender: Page
  readonly ports: MessagePortMain[]
  /** The answer to a synchronous message. */
  returnValue?: unknown
  reply(channel: string, ...args: unknown[]): void
}

type IpcMainInvokeEvent = Pick<IpcMainEvent, 'sender'>

type Handler = (event: IpcMainInvokeEvent, ...args: never[]) => unknown

/** The pages' messages, by channel. */
export class IpcMain extends EventEmitter {
  readonly #handlers = new Map<string, Handler>()

  handle(channel: string, handler: Handler): void {
    if (this.#handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`)
    this.#handlers.set(channel, handler)
  }

  removeHandler(channel: string): void {
    this.#handlers.delete(channel)
  }

  handlerOf(channel: string): Handler | undefined {
    return this.#handlers.get(channel)
  }
}

export const ipcMain = new IpcMain()

import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { windowClosedChannel } from '@orvelle/lib-ipc/rpc/wire.ts'
import { BrowserWindow, MessageChannelMain, type MessagePortMain } from '@orvelle/shell/electron.ts'
import type { BrowserWindowConstructorOptions } from 'electron'
import type { CloseResult } from './window-closed-error.ts'
import { WindowHandle } from './window-handle.ts'
import type { WindowSwitches } from './window-switches.ts'

const logger = rootLogger.namespace('window-manager')

/** Creates every window, closes those whose page has crashed, and notifies the others when one has closed. */
export class WindowManager {
  readonly #switches: WindowSwitches
  /** The open windows by WebContents id, in order of creation. */
  readonly #handles = new Map<number, WindowHandle>()

  constructor(switches: WindowSwitches) {
    this.#switches = switches
  }

  create(name: string, settings: BrowserWindowConstructorOptions): WindowHandle {
    const window = new BrowserWindow(settings)
    const handle = new WindowHandle(name, window)
    logger.info('New window created', handle.ids)
    this.#handles.set(handle.webContentsId, handle)
    if (this.#switches.isDirectIpc) window.webContents.on('did-finish-load', () => this.#connectToOthers(handle))
    if (this.#switches.debugWindows.has(name)) {
      logger.info('Opening devtools for window', { name })
      window.webContents.openDevTools({ title: `Orvelle - ${titleOf(name)}` })
    }
    void handle.whenClosed().then((result) => this.#forget(handle, result))
    return handle
  }

  /** The kind of the living window with that contents id. */
  kindOf(webContentsId: number): string | undefined {
    return this.#handles.get(webContentsId)?.name
  }

  #forget(handle: WindowHandle, result: CloseResult): void {
    this.#handles.delete(handle.webContentsId)
    for (const other of this.#others(handle)) {
      other.browserWindow.webContents.send(windowClosedChannel, handle.webContentsId)
    }
    const details = { ...handle.ids, ...result }
    if (result.reason === 'clean-exit') logger.info('Window closed', details)
    else logger.report('RENDERER_CRASHED render process exited', undefined, details)
    // A window without its page would show Chromium's own error page.
    if (!handle.browserWindow.isDestroyed()) handle.browserWindow.destroy()
  }

  /** Connects a newly loaded window to each of the others with a message channel. */
  #connectToOthers(newcomer: WindowHandle): void {
    const others = this.#others(newcomer)
    const ports = others.map((other) => {
      const { port1, port2 } = new MessageChannelMain()
      addContacts(other, [newcomer], [port1])
      return port2
    })
    addContacts(newcomer, others, ports)
  }

  #others(handle: WindowHandle): WindowHandle[] {
    return [...this.#handles.values()].filter((other) => other !== handle && other.isAlive)
  }
}

function addContacts(window: WindowHandle, contacts: WindowHandle[], ports: MessagePortMain[]): void {
  const records = contacts.map(({ windowId, webContentsId, name: role }) => ({ windowId, webContentsId, role }))
  window.browserWindow.webContents.postMessage('ipc-registry:ports-added', records, ports)
}

/** Turns "call-quality-dialog" into "Call Quality Dialog". */
const titleOf = (name: string) => name.replaceAll('-', ' ').replace(/\b\w/g, (letter) => letter.toUpperCase())

import type { BrowserWindowConstructorOptions, Point, Rectangle, Size } from 'electron'
import { app } from '../app/app.ts'
import { WebContents } from '../contents/web-contents.ts'
import type { KeyStroke } from '../parts/accelerator.ts'
import { runAccelerator } from '../parts/menu.ts'
import { screen } from '../screen/screen.ts'
import { allWindows } from './all-windows.ts'
import { DesktopWindow } from './desktop-window.ts'
import { focusedWindow, moveFocus } from './focus.ts'
import { followPointer } from './follow-pointer.ts'
import { openSpareWindow } from './open-window.ts'
import { settingsOf, type WindowSettings } from './window-settings.ts'

let lastId = 0

/** A window with its page. */
export class BrowserWindow extends DesktopWindow {
  readonly id = ++lastId
  readonly webContents: WebContents
  /** Whether "close" was told already. */
  #isClosing = false
  #isDestroyed = false

  constructor(options: BrowserWindowConstructorOptions = {}) {
    super(settingsOf(options, screen.getPrimaryDisplay().workArea))
    const { isFramed, isTransparent, isMaximizable, isMinimizable } = this.settings
    const overlay = options.titleBarOverlay === true ? {} : options.titleBarOverlay || undefined
    const { color = '#fff', symbolColor = '#000', height = 32 } = overlay ?? {}
    this.webContents = new WebContents(this.open(), {
      isTransparent,
      // The engine itself moves transparent windows.
      isDraggable: !isFramed && !isTransparent,
      captionButtons: overlay && { color, symbolColor, height, isMaximizable, isMinimizable },
      zoomFactor: options.webPreferences?.zoomFactor,
    })
    this.#follow(this.webContents)
    allWindows.set(this.id, this)
    app.emit('web-contents-created', {}, this.webContents)
    app.emit('browser-window-created', {}, this)
  }

  static getAllWindows(): BrowserWindow[] {
    return [...allWindows.values()]
  }

  static fromId(id: number): BrowserWindow | null {
    return allWindows.get(id) ?? null
  }

  static fromWebContents(contents: WebContents): BrowserWindow | null {
    return BrowserWindow.getAllWindows().find((window) => window.webContents === contents) ?? null
  }

  static getFocusedWindow(): BrowserWindow | null {
    return focusedWindow() ?? null
  }

  loadURL(url: string): Promise<void> {
    return this.webContents.loadURL(url)
  }

  loadFile(file: string, options?: { query?: Record<string, string> }): Promise<void> {
    return this.webContents.loadFile(file, options)
  }

  /** Asks the page and the application, as a click on the close button does; either can refuse. */
  close(): void {
    void this.webContents.close()
  }

  destroy(): void {
    this.#isClosing = true
    this.webContents.destroy()
  }

  isDestroyed(): boolean {
    return this.#isDestroyed
  }

  override hide(): void {
    super.hide()
    // Without another window to go to, the desktop says nothing of the focus.
    if (this.isFocused()) moveFocus(undefined)
  }

  isFocused(): boolean {
    return focusedWindow() === this
  }

  blur(): void {
    if (this.isFocused()) this.change((window) => window.giveUpFocus())
  }

  getMediaSourceId(): string {
    return `window:${this.desktopId}:0`
  }

  getNativeWindowHandle(): Buffer {
    const handle = Buffer.alloc(4)
    handle.writeUInt32LE(this.desktopId)
    return handle
  }

  getTitle(): string {
    return this.settings.title
  }

  setTitle(title: string): void {
    this.settings.title = title
    this.change((window) => window.setTitle(title))
  }

  getSize(): [width: number, height: number] {
    const { width, height } = this.getBounds()
    return [width, height]
  }

  setSize(width: number, height: number): void {
    this.setBounds({ width, height })
  }

  getPosition(): [x: number, y: number] {
    const { x, y } = this.getBounds()
    return [x, y]
  }

  setPosition(x: number, y: number): void {
    this.setBounds({ x, y })
  }

  center(): void {
    const bounds = this.getBounds()
    const { workArea } = screen.getDisplayMatching(bounds)
    const x = Math.round(workArea.x + (workArea.width - bounds.width) / 2)
    const y = Math.round(workArea.y + (workArea.height - bounds.height) / 2)
    this.setPosition(x, y)
  }

  getMinimumSize(): [width: number, height: number] {
    const { width, height } = this.settings.minimum
    return [width, height]
  }

  setMinimumSize(width: number, height: number): void {
    this.#limit({ minimum: { width, height } })
  }

  getMaximumSize(): [width: number, height: number] {
    const { width, height } = this.settings.maximum
    return [width, height]
  }

  setMaximumSize(width: number, height: number): void {
    this.#limit({ maximum: { width, height } })
  }

  setAspectRatio(aspectRatio: number, aspectExempt: Size = { width: 0, height: 0 }): void {
    this.#limit({ aspectRatio, aspectExempt })
  }

  isResizable(): boolean {
    return this.settings.isResizable
  }

  setResizable(isResizable: boolean): void {
    this.#limit({ isResizable })
    this.fitEdges()
  }

  isMovable(): boolean {
    return this.settings.isMovable
  }

  setMovable(isMovable: boolean): void {
    this.settings.isMovable = isMovable
  }

  isMaximizable(): boolean {
    return this.settings.isMaximizable
  }

  setMaximizable(isMaximizable: boolean): void {
    this.settings.isMaximizable = isMaximizable
  }

  isAlwaysOnTop(): boolean {
    return this.settings.level !== 'normal'
  }

  /** On the upper of the two levels above ordinary windows. */
  isPopup(): boolean {
    return this.settings.level === 'pop-up-menu' && this.isVisible()
  }

  setAlwaysOnTop(isOnTop: boolean, level = 'floating'): void {
    this.settings.level = !isOnTop ? 'normal' : level === 'pop-up-menu' ? 'pop-up-menu' : 'floating'
    this.change((window) => window.setState('_NET_WM_STATE_ABOVE', isOnTop))
  }

  moveTop(): void {
    this.change((window) => window.raise())
  }

  moveAbove(mediaSourceId: string): void {
    this.change((window) => window.raise(Number(mediaSourceId.split(':')[1])))
  }

  getOpacity(): number {
    return this.settings.opacity
  }

  setOpacity(opacity: number): void {
    this.settings.opacity = Math.min(1, Math.max(0, opacity))
    this.change((window) => window.setOpacity(this.settings.opacity))
  }

  setHasShadow(hasShadow: boolean): void {
    this.settings.hasShadow = hasShadow
    this.change((window) => window.setShadow(hasShadow))
  }

  setIgnoreMouseEvents(isClickThrough: boolean): void {
    this.settings.isClickThrough = isClickThrough
    this.change((window) => window.setClickThrough(isClickThrough))
    void this.hideSheet()
  }

  setShape(shape: readonly Rectangle[]): void {
    this.settings.shape = shape
    this.change((window) => window.setShape(shape))
  }

  setSkipTaskbar(isSkipped: boolean): void {
    this.settings.isInTaskbar = !isSkipped
    this.change((window) => window.setState('_NET_WM_STATE_SKIP_TASKBAR', isSkipped, '_NET_WM_STATE_SKIP_PAGER'))
  }

  #follow(contents: WebContents): void {
    contents.once('dom-ready', () => {
      // A window that got the focus before its first page keeps it to itself.
      if (this.isFocused()) contents.focus()
    })
    contents.once('did-finish-load', openSpareWindow)
    contents.once('painted', () => this.emit('ready-to-show'))
    contents.once('destroyed', () => this.#end())
    contents.on('closing', (event) => {
      let isRefused = false
      this.emit('close', { preventDefault: () => (isRefused = true) })
      if (isRefused) event.preventDefault()
      this.#isClosing = !isRefused
    })
    contents.on('kept', () => this.emit('kept'))
    contents.on('page-title-updated', (_event, title: string) => this.setTitle(title))
    contents.ipc.on('shell:key', (_event, stroke: KeyStroke) => runAccelerator(stroke, this))
    contents.ipc.on('shell:drag', (_event, grip: Point) => void followPointer(this, grip))
    contents.ipc.on('shell:caption', (_event, button: string) => {
      if (button === 'close') this.close()
      else if (button === 'minimize') this.minimize()
      else if (this.isMaximized()) this.unmaximize()
      else if (this.isMaximizable()) this.maximize()
    })
  }

  #limit(limits: Partial<WindowSettings>): void {
    Object.assign(this.settings, limits)
    this.change((window) => window.setSizeLimits(this.settings))
  }

  #end(): void {
    // A page can also end without a question to anyone.
    if (!this.#isClosing) this.emit('close', { preventDefault() {} })
    this.#isDestroyed = true
    this.end()
    allWindows.delete(this.id)
    this.emit('closed')
    this.removeAllListeners()
    if (allWindows.size === 0) app.lastWindowClosed()
  }
}

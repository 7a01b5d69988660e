import { setTimeout as sleep } from 'node:timers/promises'
import type { XDisplay } from '@orvelle/shell/x11/x-display.ts'
import { Postponed } from './input-queue.ts'
import type { InputRoutes } from './input-routes.ts'
import { isReserved } from './reserved-keys.ts'
import type { UserDevices } from './user-devices.ts'

/** Nobody works for so long without a pause of a second. */
const longestWaitMs = 600_000
const shortcutPollMs = 20
const returnMs = 500
const deepestMenu = 5
const menuCloseMs = 30

interface Members {
  /** Presses Escape. */
  closeMenu(): Promise<unknown>
  /** Undoes what members do with the modifiers and the clipboard at the moment. */
  stop(): Promise<void>
}

/**
 * The desktop has a single keyboard focus. A member borrows it while the user pauses, and the user's next key goes to
 * the window in which they were: their keyboards are held until the focus is back there.
 */
export class FocusLoan {
  readonly #x: XDisplay
  readonly #routes: InputRoutes
  readonly #user: UserDevices
  readonly #members: Members
  /** Where the user was. */
  #home?: number
  /** Where a member went. */
  #target?: number
  /** What the user has clicked since, if it can have the focus. */
  #clicked?: number
  /** Whether the user has clicked anything or used a shortcut of the desktop since. */
  #hasUserActed = false

  constructor(x: XDisplay, routes: InputRoutes, user: UserDevices, members: Members) {
    this.#x = x
    this.#routes = routes
    this.#user = user
    this.#members = members
  }

  get isOn(): boolean {
    return this.#home !== undefined
  }

  /** Whether the user has neither typed nor clicked anything since. */
  get isBeforeUser(): boolean {
    return this.isOn && !this.#hasUserActed
  }

  /** Call before a member's input moves the focus to the window. */
  async begin(window: number): Promise<void> {
    const focused = await this.#routes.findFocused()
    // Two instances on one desktop have the same user, who types in the other one's pair window.
    if (focused === undefined || (await this.#routes.isForeignPairWindow(focused))) return
    if (this.#user.busyMs > 0) throw this.#postpone()
    const hasUserMoved = this.#hasUserMoved(focused)
    this.#target = window
    if (this.isOn && !hasUserMoved) return
    this.#home = focused
    this.#clicked = undefined
    this.#hasUserActed = false
    const isIdle = await this.#user.holdKeyboards(focused)
    if (isIdle && this.#user.busyMs === 0) return
    this.#release()
    throw this.#postpone()
  }

  /** Call just before a member types. The modifier that begins a shortcut of the user would change the member's key. */
  giveWayToShortcut(): void {
    if (this.isOn && this.#user.isHoldingModifier) throw new Postponed(shortcutPollMs, longestWaitMs)
  }

  /** Call when the user has typed on a keyboard that is held. */
  async answerKey(): Promise<void> {
    const { keptKey } = this.#user
    if (!this.isOn || !keptKey) return
    if (!(await this.#isForDesktop(keptKey))) return this.end()
    this.#hasUserActed = true
    this.#user.passOn()
  }

  /** Brings the user back to their window, unless they have gone elsewhere, and passes on what they have typed. */
  async end(): Promise<void> {
    if (!this.isOn) return
    try {
      if (!this.#hasUserMoved(await this.#routes.findFocused())) await this.#return()
      await this.#members.stop()
    } finally {
      this.#release()
    }
  }

  /** Call when the user has got their keyboards and the focus back without us. */
  async endLate(): Promise<void> {
    this.#hasUserActed = true
    await this.end()
  }

  /** Call with the window that the user clicks. Menus and panels are none. */
  async noteClick(window: Promise<number | undefined>): Promise<void> {
    if (!this.isOn) return
    this.#hasUserActed = true
    this.#clicked = (await window) ?? this.#clicked
  }

  /** The window manager may have carried out a member's wish after the user's click. */
  async #return(): Promise<void> {
    for (let depth = 0; depth < deepestMenu && (await this.#isMenuOpen()); depth++) {
      await this.#members.closeMenu()
      await sleep(menuCloseMs)
    }
    for (const window of [this.#clicked, this.#home]) {
      if (window !== undefined && (await this.#focus(window))) return
    }
    // Its window manager hangs.
    this.#routes.forceFocus(this.#home!)
  }

  async #focus(window: number): Promise<boolean> {
    const isBack = () => this.#routes.hasFocus(window)
    // The window may have gone.
    return this.#routes.activateUntil(window, isBack, { waitMs: returnMs }).catch(() => false)
  }

  #hasUserMoved(focused: number | undefined): boolean {
    return this.#hasUserActed && focused !== this.#target
  }

  /** The window manager's shortcuts, its switcher and a screen lock get the keys, wherever the focus is. */
  async #isForDesktop({ code, modifiers }: { code: number; modifiers: number }): Promise<boolean> {
    if (await this.#routes.isKeyboardGrabbed()) return !(await this.#routes.isFrontMenuFocused())
    return isReserved(this.#x, code, modifiers)
  }

  async #isMenuOpen(): Promise<boolean> {
    return (await this.#routes.isKeyboardGrabbed()) && this.#routes.isFrontMenuFocused()
  }

  #release(): void {
    this.#home = undefined
    this.#user.release()
  }

  #postpone(): Postponed {
    return new Postponed(this.#user.busyMs, longestWaitMs)
  }
}

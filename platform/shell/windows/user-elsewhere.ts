import { isInWaylandSession } from '../x11/wayland-session.ts'

/** What follows an act of the user, such as the session window after the Main Menu, comes within this time. */
const answerMs = 5000

/** The application's X windows, those of its boxes too. */
const ownWindows = new Set<number>()
/** Those that have been closed. The window manager may still name one as the active window. */
const closedWindows = new Set<number>()

/** The window to which the window manager gives the keyboard, or 0. */
let active = 0
/** The last window of ours that had it. */
let lastOwn = 0
/** Until when the user expects a window of ours: without end after a start and while they use one. */
let expectedUntil = Infinity

const isOtherProgram = (id: number) => (id ? !ownWindows.has(id) : isInWaylandSession())

/** Whether the user has turned to another program. It then keeps the keyboard, whatever window of ours comes up. */
export function isUserElsewhere(): boolean {
  return isOtherProgram(active) && performance.now() > expectedUntil
}

/** Call when the user asks for something without a window of ours, as in the tray. The answer may take the keyboard. */
export function expectAnswer(): void {
  expectedUntil = Math.max(expectedUntil, performance.now() + answerMs)
}

/** Call when the application starts by itself. */
export function expectNothing(): void {
  expectedUntil = 0
}

export function addOwnWindow(id: number): void {
  ownWindows.add(id)
  closedWindows.delete(id)
}

export function removeOwnWindow(id: number): void {
  ownWindows.delete(id)
  closedWindows.add(id)
  if (active === id) active = 0
}

export function onActiveWindow(id: number): void {
  if (closedWindows.has(id)) return
  active = id
  if (ownWindows.has(id)) {
    lastOwn = id
    expectedUntil = Infinity
  } else if (isOtherProgram(id) && lastOwn && expectedUntil === Infinity) expectedUntil = 0
}

/** Call when a window is hidden or closed. The user hasn't chosen the program that gets the keyboard then. */
export function onOwnWindowGone(id: number): void {
  if (id === lastOwn && expectedUntil === Infinity) expectedUntil = performance.now() + answerMs
}

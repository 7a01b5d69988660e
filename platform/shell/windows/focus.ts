import type { XDisplay } from '../x11/x-display.ts'
import { allWindows } from './all-windows.ts'
import type { BrowserWindow } from './browser-window.ts'

let focused: BrowserWindow | undefined

/** The window of the application that has the keyboard. */
export function focusedWindow(): BrowserWindow | undefined {
  return focused
}

/** Follows the focus from window to window. */
export async function watchFocus(x: XDisplay): Promise<void> {
  const read = async () => {
    const [id] = await x.numbers(x.root, '_NET_ACTIVE_WINDOW')
    moveFocus(id ? [...allWindows.values()].find(({ desktopId }) => desktopId === id) : undefined)
  }
  const active = x.atom('_NET_ACTIVE_WINDOW')
  x.watch(x.root, x.client.eventMask.PropertyChange!, ({ name, atom }) => {
    if (name === 'PropertyNotify' && atom === active) void read()
  })
  await read()
}

/** Tells the old and the new window. */
export function moveFocus(now: BrowserWindow | undefined): void {
  const before = focused
  if (now === before) return
  focused = now
  tell(before, 'blur')
  tell(now, 'focus')
}

function tell(window: BrowserWindow | undefined, event: 'blur' | 'focus'): void {
  if (window && !window.isDestroyed()) window.emit(event)
}

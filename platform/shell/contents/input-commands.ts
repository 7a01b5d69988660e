import type { Protocol } from 'devtools-protocol'
import type { KeyboardInputEvent, MouseInputEvent, MouseWheelInputEvent } from 'electron'

type MouseCommand = Protocol.Input.DispatchMouseEventRequest
type KeyCommand = Protocol.Input.DispatchKeyEventRequest

const modifierBits: Record<string, number> = { alt: 1, control: 2, ctrl: 2, meta: 4, command: 4, cmd: 4, shift: 8 }
const mouseTypes = {
  mouseDown: 'mousePressed',
  mouseUp: 'mouseReleased',
  mouseMove: 'mouseMoved',
  mouseEnter: 'mouseMoved',
  mouseLeave: 'mouseMoved',
  mouseWheel: 'mouseWheel',
} as const
const keyTypes = { keyDown: 'keyDown', rawKeyDown: 'rawKeyDown', keyUp: 'keyUp', char: 'char' } as const

const maskOf = (modifiers: readonly string[] = []) =>
  modifiers.reduce((mask, name) => mask | (modifierBits[name.toLowerCase()] ?? 0), 0)

/** Converts an Electron mouse event to a DevTools command. */
export function mouseCommand(event: MouseInputEvent | MouseWheelInputEvent): MouseCommand {
  const { x, y, button = 'left', clickCount = 1, modifiers } = event
  const isMove = event.type === 'mouseMove' || event.type === 'mouseEnter' || event.type === 'mouseLeave'
  const command: MouseCommand = {
    type: mouseTypes[event.type as keyof typeof mouseTypes],
    x,
    y,
    modifiers: maskOf(modifiers),
  }
  if (event.type === 'mouseWheel') {
    const { deltaX = 0, deltaY = 0 } = event as MouseWheelInputEvent
    // Electron's deltas describe how the content moves, Chromium's how the view moves.
    return { ...command, deltaX: -deltaX, deltaY: -deltaY }
  }
  return isMove ? command : { ...command, button, clickCount }
}

/** Converts an Electron key event to a DevTools command. */
export function keyCommand({ type, keyCode, modifiers }: KeyboardInputEvent): KeyCommand {
  const isLetter = keyCode.length === 1
  return {
    type: keyTypes[type],
    modifiers: maskOf(modifiers),
    key: keyCode,
    windowsVirtualKeyCode: isLetter ? keyCode.toUpperCase().charCodeAt(0) : (namedKeys[keyCode] ?? 0),
    text: type === 'char' && isLetter ? keyCode : undefined,
  }
}

const namedKeys: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  Space: 32,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  Left: 37,
  Up: 38,
  Right: 39,
  Down: 40,
  Delete: 46,
}

import { runtime } from '../engine/runtime.ts'
import { ask } from '../x11/x-display.ts'
import type { BrowserWindow } from './browser-window.ts'

export type DragStep = 'begin' | 'move' | 'toggle'

/** Moves a window with the pointer that its page holds. The places are the desktop's: a page's own follow its zoom. */
export class WindowDrag {
  readonly #window: BrowserWindow
  #grip = { x: 0, y: 0 }

  constructor(window: BrowserWindow) {
    this.#window = window
  }

  async take(step: DragStep): Promise<void> {
    const window = this.#window
    if (step === 'toggle') {
      if (window.isMaximized()) window.unmaximize()
      else if (window.isMaximizable()) window.maximize()
      return
    }
    if (!window.isMovable() || window.isMaximized()) return
    const { client, root } = runtime().x
    const pointer = await ask<{ rootX: number; rootY: number }>((answer) => client.QueryPointer(root, answer))
    if (step === 'move') return window.setPosition(pointer.rootX - this.#grip.x, pointer.rootY - this.#grip.y)
    const [x, y] = window.getPosition()
    this.#grip = { x: pointer.rootX - x, y: pointer.rootY - y }
  }
}

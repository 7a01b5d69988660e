import type { Point } from 'electron'
import { runtime } from '../engine/runtime.ts'
import { ask } from '../x11/x-display.ts'

interface MovableWindow {
  readonly webContents: { getZoomFactor(): number }
  isMovable(): boolean
  isMaximized(): boolean
  setPosition(x: number, y: number): void
}

/** Moves a window so that the gripped point stays under the pointer. Queries the X server, as the page's events lag. */
export async function followPointer(window: MovableWindow, grip: Point): Promise<void> {
  if (!window.isMovable() || window.isMaximized()) return
  const { client, root } = runtime().x
  const { rootX, rootY } = await ask<{ rootX: number; rootY: number }>((answer) => client.QueryPointer(root, answer))
  const zoom = window.webContents.getZoomFactor()
  window.setPosition(Math.round(rootX - grip.x * zoom), Math.round(rootY - grip.y * zoom))
}

import { EventEmitter } from 'node:events'
import type { KeyboardEvent, Point, Rectangle } from 'electron'
import type { XDisplay } from '../x11/x-display.ts'
import { prepareToAsk } from './ask-user.ts'
import type { Menu } from './menu.ts'
import { nativeImage, type NativeImage } from './native-image.ts'
import { TrayArea } from './tray-area.ts'
import type { IconPress, TrayIcon } from './tray-icon.ts'

const leftButton = 1
const rightButton = 3
const doubleClickMs = 400

interface TrayEvents {
  click: [event: KeyboardEvent, bounds: Rectangle, position: Point]
  'double-click': [event: KeyboardEvent, bounds: Rectangle]
  'right-click': [event: KeyboardEvent, bounds: Rectangle]
}

let area: TrayArea | undefined

export async function connectTray(x: XDisplay): Promise<void> {
  area = await TrayArea.find(x)
}

/** An icon in the desktop's tray. Where the desktop has none yet, the icon waits for one. */
export class Tray extends EventEmitter<TrayEvents> {
  readonly #icon: TrayIcon
  #menu: Menu | null = null
  #lastClickTime = 0

  constructor(image: NativeImage | string) {
    super()
    if (!area) throw new Error('A tray icon needs the application to be ready')
    this.#icon = area.add(toImage(image), (press) => this.#onPress(press))
  }

  /** Whether the desktop has no tray that could show the icon. */
  isWaiting(): boolean {
    return !area?.isPresent
  }

  setImage(image: NativeImage | string): void {
    this.#icon.setImage(toImage(image))
  }

  /** The menu that opens at a right click. */
  setContextMenu(menu: Menu | null): void {
    this.#menu = menu
    if (menu) prepareToAsk()
  }

  destroy(): void {
    area?.remove(this.#icon)
    this.removeAllListeners()
  }

  #onPress({ button, modifiers, time, bounds, position }: IconPress): void {
    const isHeld = (bit: number) => (modifiers & bit) !== 0
    const keys = { shiftKey: isHeld(1), ctrlKey: isHeld(4), altKey: isHeld(8), metaKey: isHeld(64) }
    if (button === rightButton) {
      this.emit('right-click', keys, bounds)
      this.#menu?.popup(position)
    } else if (button === leftButton) {
      const isSecond = time - this.#lastClickTime < doubleClickMs
      this.#lastClickTime = isSecond ? 0 : time
      if (isSecond) this.emit('double-click', keys, bounds)
      else this.emit('click', keys, bounds, position)
    }
  }
}

const toImage = (image: NativeImage | string) => (typeof image === 'string' ? nativeImage.createFromPath(image) : image)

import { EventEmitter } from 'node:events'
import type { XDisplay } from '../x11/x-display.ts'
import { prepareToAsk } from './ask-user.ts'
import type { Menu } from './menu.ts'
import { nativeImage } from './native-image.ts'
import { TrayArea } from './tray-area.ts'
import type { IconPress } from './tray-icon.ts'

const leftButton = 1
const rightButton = 3

let area: TrayArea | undefined

export async function connectTray(x: XDisplay): Promise<void> {
  area = await TrayArea.find(x)
}

/** An icon in the desktop's tray. Where the desktop has none yet, the icon waits for one. */
export class Tray extends EventEmitter<{ click: [] }> {
  #menu: Menu | undefined

  constructor(imageFile: string) {
    super()
    if (!area) throw new Error('A tray icon can be made only once the application is ready')
    area.add(nativeImage.createFromPath(imageFile), (press) => this.#onPress(press))
  }

  /** Whether the desktop has no tray that could show the icon. */
  isWaiting(): boolean {
    return !area?.isPresent
  }

  /** The menu that opens at a right click. */
  setContextMenu(menu: Menu): void {
    this.#menu = menu
    prepareToAsk()
  }

  #onPress({ button, place }: IconPress): void {
    if (button === rightButton) void this.#menu?.openAt(place)
    else if (button === leftButton) this.emit('click')
  }
}

import { EventEmitter } from 'node:events'
import { nativeImage } from '../images/native-image.ts'
import { prepareToAsk } from '../sheets/ask-user.ts'
import { trayArea } from '../tray/tray-area.ts'
import type { IconPress } from '../tray/tray-icon.ts'
import { expectAnswer } from '../windows/user-elsewhere.ts'
import { whenQuiet } from '../windows/when-quiet.ts'
import type { Menu } from './menu.ts'

const leftButton = 1
const rightButton = 3

/** An icon in the desktop's tray. If there is no tray yet, the icon appears when one starts. */
export class Tray extends EventEmitter<{ click: [] }> {
  #menu: Menu | undefined

  constructor(imageFile: string) {
    super()
    trayArea().add(nativeImage.createFromPath(imageFile), (press) => this.#onPress(press))
  }

  /** Whether the desktop has no tray that could show the icon. */
  isWaiting(): boolean {
    return !trayArea().isPresent
  }

  /** The menu that opens at a right click. */
  setContextMenu(menu: Menu): void {
    this.#menu = menu
    if (!this.isWaiting()) whenQuiet(prepareToAsk)
  }

  #onPress({ button, place }: IconPress): void {
    expectAnswer()
    if (button === rightButton) void this.#menu?.openAt(place)
    else if (button === leftButton) this.emit('click')
  }
}

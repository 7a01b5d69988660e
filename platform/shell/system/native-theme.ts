import { EventEmitter } from 'node:events'

type ThemeSource = 'system' | 'light' | 'dark'

/** The colour scheme of the application's windows, menus and boxes. "system" is treated as dark. */
class NativeTheme extends EventEmitter<{ updated: [] }> {
  #source: ThemeSource = 'system'

  get themeSource(): ThemeSource {
    return this.#source
  }

  set themeSource(source: ThemeSource) {
    const wasDark = this.shouldUseDarkColors
    this.#source = source
    if (this.shouldUseDarkColors !== wasDark) this.emit('updated')
  }

  get shouldUseDarkColors(): boolean {
    return this.#source !== 'light'
  }
}

// Every page listens, and a session has more pages than Node's limit allows without a warning.
export const nativeTheme = new NativeTheme().setMaxListeners(0)

import type { BrowserWindow } from '@orvelle/shell/electron.ts'
import { fadeOpacities, fadeStepMs } from './fade-opacities.ts'

interface Fade {
  window: BrowserWindow
  to: number
  end: (completed: boolean) => void
}

/** Fades windows in and out. A fade cancels an opposite one on the same window, so the last call wins. */
export class WindowFades {
  readonly #running = new Set<Fade>()

  /** Returns as soon as the fade has begun. */
  fadeIn(window: BrowserWindow, durationMs: number): void {
    if (window.getOpacity() === 1) {
      if (window.isMinimized()) return window.restore()
      if (window.isVisible()) return
    }
    window.setOpacity(0)
    window.showInactive()
    void this.#run(window, 0, 1, durationMs)
  }

  /** Resolves when the window is hidden, or when a fade-in has taken over. */
  async fadeOut(window: BrowserWindow, durationMs: number): Promise<void> {
    if (window.isVisible() && window.getOpacity() === 0) return
    window.setOpacity(1)
    if (await this.#run(window, 1, 0, durationMs)) window.hide()
  }

  #run(window: BrowserWindow, from: number, to: number, durationMs: number): Promise<boolean> {
    for (const fade of this.#running) {
      if (fade.window === window && fade.to !== to) fade.end(false)
    }
    return new Promise((resolve) => {
      const opacities = fadeOpacities(from, to, durationMs)
      let timer: NodeJS.Timeout
      const end = (completed: boolean) => {
        clearTimeout(timer)
        this.#running.delete(fade)
        resolve(completed)
      }
      const fade: Fade = { window, to, end }
      const step = (index: number) => {
        if (window.isDestroyed()) return end(false)
        window.setOpacity(opacities[index] ?? to)
        if (index >= opacities.length - 1) return end(true)
        timer = setTimeout(step, fadeStepMs, index + 1)
      }
      this.#running.add(fade)
      step(0)
    })
  }
}

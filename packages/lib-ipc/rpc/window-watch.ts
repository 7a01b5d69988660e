import type { End } from '@orvelle/lib-base/scope.ts'

/** Calls back when a window closes. Each window is watched once, regardless of the number of callbacks. */
export class WindowWatch {
  readonly #watch: (window: number, gone: () => void) => End
  readonly #watched = new Map<number, { callbacks: Set<() => void>; end: End }>()

  constructor(watch: (window: number, gone: () => void) => End) {
    this.#watch = watch
  }

  whenGone(window: number, callback: () => void): End {
    let entry = this.#watched.get(window)
    if (!entry) {
      entry = { callbacks: new Set(), end: this.#watch(window, () => this.#gone(window)) }
      this.#watched.set(window, entry)
    }
    const { callbacks, end } = entry
    callbacks.add(callback)
    return () => {
      if (!callbacks.delete(callback) || callbacks.size > 0) return
      end()
      this.#watched.delete(window)
    }
  }

  #gone(window: number): void {
    const entry = this.#watched.get(window)
    this.#watched.delete(window)
    entry?.end()
    entry?.callbacks.forEach((callback) => callback())
  }
}

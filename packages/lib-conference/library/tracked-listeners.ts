import type { Emits, Listener } from './conference-library.ts'

/** The listeners of one owner, one for each event, so that all of them can be removed at once. */
export class TrackedListeners {
  readonly #removals = new Map<PropertyKey, () => void>()

  add<Events, Name extends keyof Events>(emitter: Emits<Events>, event: Name, listener: Listener<Events[Name]>): void {
    if (this.#removals.has(event)) throw new Error(`Already have handler for ${String(event)}`)
    emitter.addEventListener(event, listener)
    this.#removals.set(event, () => emitter.removeEventListener(event, listener))
  }

  removeAll(): void {
    const removals = [...this.#removals.values()]
    this.#removals.clear()
    for (const remove of removals) remove()
  }
}

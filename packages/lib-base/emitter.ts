export declare const eventsOfService: unique symbol

/** Event names with their arguments, such as `{ closed: [id: number] }`. */
export type EventMap = Record<string, unknown[]>
export type EventName<Events> = keyof Events & string

/** The interface of a service that emits events extends this. */
export interface Emits<Events extends EventMap> {
  readonly [eventsOfService]?: Events
  on<Name extends EventName<Events>>(event: Name, listener: (...args: Events[Name]) => void): unknown
  off<Name extends EventName<Events>>(event: Name, listener: (...args: Events[Name]) => void): unknown
}

export type EventsOf<Service> = Service extends { readonly [eventsOfService]?: infer Events extends EventMap }
  ? Events
  : Record<never, never>

type Listener<Args extends unknown[]> = (...args: Args) => void
type Entry = { listener: (...args: never) => void; isOnce: boolean }

/** The base of services that publish events; works in pages too. */
export class DelegatingEventEmitter<Events extends EventMap> implements Emits<Events> {
  readonly #listeners = new Map<string, Entry[]>()

  on<Name extends EventName<Events>>(event: Name, listener: Listener<Events[Name]>): this {
    return this.#add(event, listener, false)
  }

  once<Name extends EventName<Events>>(event: Name, listener: Listener<Events[Name]>): this {
    return this.#add(event, listener, true)
  }

  off<Name extends EventName<Events>>(event: Name, listener: Listener<Events[Name]>): this {
    const entry = this.#listeners.get(event)?.findLast((entry) => entry.listener === listener)
    if (entry) this.#remove(event, entry)
    return this
  }

  removeAllListeners(event?: EventName<Events>): this {
    if (event === undefined) this.#listeners.clear()
    else this.#listeners.delete(event)
    return this
  }

  /** Returns whether the event had listeners. */
  emit<Name extends EventName<Events>>(event: Name, ...args: Events[Name]): boolean {
    const entries = this.#listeners.get(event) ?? []
    for (const entry of entries) {
      if (entry.isOnce) this.#remove(event, entry)
      entry.listener(...(args as never))
    }
    return entries.length > 0
  }

  listenerCount(event: EventName<Events>): number {
    return this.#listeners.get(event)?.length ?? 0
  }

  #add(event: string, listener: Entry['listener'], isOnce: boolean): this {
    this.#listeners.set(event, [...(this.#listeners.get(event) ?? []), { listener, isOnce }])
    return this
  }

  #remove(event: string, entry: Entry): void {
    const left = (this.#listeners.get(event) ?? []).filter((other) => other !== entry)
    if (left.length > 0) this.#listeners.set(event, left)
    else this.#listeners.delete(event)
  }
}

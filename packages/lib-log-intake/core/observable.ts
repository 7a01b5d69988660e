export type Stop = () => void
type Observer<Value> = (value: Value) => void

/** A list of observers. `start` runs for the first subscriber, and what it returns runs when the last one has gone. */
export class Observable<Value = void> {
  readonly #start: ((notify: Observer<Value>) => Stop) | undefined
  #stop: Stop | undefined
  #observers: Observer<Value>[] = []

  constructor(start?: (notify: Observer<Value>) => Stop) {
    this.#start = start
  }

  subscribe(observer: Observer<Value>): Stop {
    if (this.#observers.length === 0) this.#stop = this.#start?.((value) => this.notify(value))
    this.#observers = [...this.#observers, observer]
    return () => {
      this.#observers = this.#observers.filter((other) => other !== observer)
      if (this.#observers.length === 0) this.#stop?.()
    }
  }

  notify(value: Value): void {
    for (const observer of this.#observers) observer(value)
  }
}

/** Keeps the latest values until there is a subscriber. */
export class Backlog<Value> {
  readonly #limit: number
  readonly #values: Value[] = []
  #take: Observer<Value> | undefined

  constructor(limit: number) {
    this.#limit = limit
  }

  add(value: Value): void {
    if (this.#take) this.#take(value)
    else if (this.#values.push(value) > this.#limit) this.#values.shift()
  }

  /** Hands over what has been kept, and from then on every value as it comes. */
  drain(take: Observer<Value>): void {
    this.#take = take
    for (const value of this.#values.splice(0)) take(value)
  }
}

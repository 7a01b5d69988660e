import { get, set, unset } from 'es-toolkit/compat'
import type { RealtimeValues, Update } from '../cloud/realtime-values.ts'

/** A realtime database in memory. Like the real client, it runs transactions in order. */
export class FakeRealtimeValues implements RealtimeValues {
  readonly triggers = new Map<string, object | null>()
  /** What transactions wait for, after they have worked out their value. */
  delivery: Promise<unknown> = Promise.resolve()
  readonly #root = {}
  readonly #listeners = new Set<() => void>()
  #last: Promise<unknown> = Promise.resolve()

  read<Value>(path: string): Value | null {
    return (get(this.#root, path.split('/')) ?? null) as Value | null
  }

  write(path: string, value: unknown): void {
    const withTimes = JSON.stringify(value).replaceAll('{".sv":"timestamp"}', String(Date.now()))
    if (value === null) unset(this.#root, path.split('/'))
    else set(this.#root, path.split('/'), JSON.parse(withTimes))
    for (const listener of [...this.#listeners]) listener()
  }

  transact<Value>(path: string, update: Update<Value>): Promise<Value | null> {
    const run = async () => {
      const value = update(this.read(path))
      await this.delivery
      if (value !== undefined) this.write(path, value)
      return this.read<Value>(path)
    }
    return (this.#last = this.#last.then(run, run))
  }

  watch<Value>(path: string, listener: (value: Value | null) => void) {
    const tell = () => listener(this.read(path))
    this.#listeners.add(tell)
    queueMicrotask(tell)
    return () => void this.#listeners.delete(tell)
  }

  async setOnDisconnect(path: string, value: object | null): Promise<void> {
    this.triggers.set(path, value)
  }

  async cancelOnDisconnect(path: string): Promise<void> {
    this.triggers.delete(path)
  }

  disconnect(): void {
    const triggers = [...this.triggers]
    this.triggers.clear()
    for (const [path, value] of triggers) this.write(path, value)
  }
}

import { runGuarded } from '@orvelle/lib-base/run-guarded.ts'
import { isRecord } from '../http/parse.ts'
import { refusal, RequestError } from '../http/request-error.ts'
import type { Access } from '../rules/access.ts'
import type { Store } from '../store/store.ts'
import { partsOf, read, replace, resolve, type Tree } from './tree.ts'

const largestRecord = 500_000

/** Called with the path that changed inside the record. */
type Watcher = (changedPart: string[]) => void
type RecordWatcher = (id: string, before: Tree, after: Tree) => void

/** A write that runs when its author disconnects. */
export interface DisconnectWrite {
  path: string
  value: unknown
}
interface OnDisconnect {
  uid: string
  writes: DisconnectWrite[]
}

/** The realtime database. It holds two kinds of records, each addressed by kind and id and stored as one value. */
export class Realtime {
  readonly #records: Map<string, Tree>
  readonly #onDisconnect: Map<string, OnDisconnect>
  readonly #access: Access
  readonly #watchers = new Map<string, Set<Watcher>>()
  readonly #recordWatchers = new Map<string, RecordWatcher[]>()

  constructor(store: Store, access: Access) {
    this.#records = store.map('realtime')
    this.#onDisconnect = store.map('partings')
    this.#access = access
  }

  get(path: string): Tree {
    const { record, inside } = splitPath(path)
    return read(this.#records.get(record) ?? null, inside)
  }

  /** Writes on behalf of a user, after an access check. */
  write(uid: string | undefined, path: string, value: unknown): void {
    this.checkWrite(uid, path, value)
    this.set(path, value)
  }

  checkWrite(uid: string | undefined, path: string, value: unknown): void {
    if (!this.#isAllowed(uid, path, value)) throw refusal(path)
  }

  /** Writes without an access check. */
  set(path: string, value: unknown): void {
    const { record, kind, id, inside } = splitPath(path)
    const before = this.#records.get(record) ?? null
    const after = replace(before, inside, resolve(value, Date.now()))
    if (after === null) this.#records.delete(record)
    else this.#records.set(record, after)
    for (const watcher of [...(this.#watchers.get(record) ?? [])]) watcher(inside)
    for (const watcher of this.#recordWatchers.get(kind) ?? []) watcher(id, before, after)
  }

  /** Calls the watcher for each change to the record that holds this path, until the returned function is called. */
  watch(path: string, watcher: Watcher): () => void {
    const { record } = splitPath(path)
    const watchers = this.#watchers.get(record) ?? new Set()
    this.#watchers.set(record, watchers.add(watcher))
    return () => {
      watchers.delete(watcher)
      if (!watchers.size && this.#watchers.get(record) === watchers) this.#watchers.delete(record)
    }
  }

  /** Calls the watcher for each change to a record of this kind. */
  watchKind(kind: string, watcher: RecordWatcher): void {
    this.#recordWatchers.set(kind, [...(this.#recordWatchers.get(kind) ?? []), watcher])
  }

  /** Stores a connection's on-disconnect writes. They are kept on disk in case the server dies first. */
  setOnDisconnect(connection: string, uid: string | undefined, writes: DisconnectWrite[]): void {
    if (uid !== undefined && writes.length) this.#onDisconnect.set(connection, { uid, writes })
    else this.#onDisconnect.delete(connection)
  }

  runOnDisconnect(connection: string): void {
    const pending = this.#onDisconnect.get(connection)
    if (!pending) return
    this.#onDisconnect.delete(connection)
    for (const { path, value } of pending.writes) {
      runGuarded(`Skipped a write at the end of a connection of ${pending.uid}:`, () => {
        if (this.#isAllowed(pending.uid, path, value)) this.set(path, value)
      })
    }
  }

  /** Runs the on-disconnect writes left by the previous run of the server. */
  runAllOnDisconnect(): void {
    for (const connection of [...this.#onDisconnect.keys()]) this.runOnDisconnect(connection)
  }

  #isAllowed(uid: string | undefined, path: string, value: unknown): boolean {
    const { record, inside } = splitPath(path)
    if (!this.#access.mayReadRecord(uid, record)) return false
    const before = this.#records.get(record) ?? null
    const after = replace(before, inside, resolve(value, Date.now()))
    if (JSON.stringify(after).length > largestRecord)
      throw new RequestError('INVALID_ARGUMENT', 'The record is too large')
    return this.#access.mayWriteRecord(uid, record, { stored: contentOf(before), written: contentOf(after) })
  }
}

export function splitPath(path: string) {
  const [kind = '', id = '', ...inside] = partsOf(path)
  return { record: `${kind}/${id}`, kind, id, inside }
}

const contentOf = (tree: Tree) => (isRecord(tree) ? tree : undefined)

import { runGuarded } from '@orvelle/lib-ipc/helpers/run-guarded.ts'
import { isRecord } from '../http/parse.ts'
import { refusal, RequestError } from '../http/request-error.ts'
import type { Access } from '../rules/access.ts'
import type { Store } from '../store/store.ts'
import { partsOf, read, replace, resolve, type Tree } from './tree.ts'

const largestRecord = 500_000

/** Told of the record's new state and of the place that changed in it. */
type Watcher = (changedPart: string[]) => void
type RecordWatcher = (id: string, before: Tree, after: Tree) => void

/** A write that is to happen when its author's connection ends. */
export interface PartingWrite {
  path: string
  value: unknown
}
interface Parting {
  uid: string
  writes: PartingWrite[]
}

/**
 * The realtime database: records of two kinds, each named by kind and id, with all that lies inside as one value.
 */
export class Realtime {
  readonly #records: Map<string, Tree>
  readonly #partings: Map<string, Parting>
  readonly #access: Access
  readonly #watchers = new Map<string, Set<Watcher>>()
  readonly #recordWatchers = new Map<string, RecordWatcher[]>()

  constructor(store: Store, access: Access) {
    this.#records = store.map('realtime')
    this.#partings = store.map('partings')
    this.#access = access
  }

  get(path: string): Tree {
    const { record, inside } = splitPath(path)
    return read(this.#records.get(record) ?? null, inside)
  }

  /** Writes on behalf of a person. */
  write(uid: string | undefined, path: string, value: unknown): void {
    this.checkWrite(uid, path, value)
    this.set(path, value)
  }

  checkWrite(uid: string | undefined, path: string, value: unknown): void {
    if (!this.#isAllowed(uid, path, value)) throw refusal(path)
  }

  /** For the backend's own functions. */
  set(path: string, value: unknown): void {
    const { record, kind, id, inside } = splitPath(path)
    const before = this.#records.get(record) ?? null
    const after = replace(before, inside, resolve(value, Date.now()))
    if (after === null) this.#records.delete(record)
    else this.#records.set(record, after)
    for (const watcher of [...(this.#watchers.get(record) ?? [])]) watcher(inside)
    for (const watcher of this.#recordWatchers.get(kind) ?? []) watcher(id, before, after)
  }

  /** Tells of every change to the record that holds this path, until the answer is called. */
  watch(path: string, watcher: Watcher): () => void {
    const { record } = splitPath(path)
    const watchers = this.#watchers.get(record) ?? new Set()
    this.#watchers.set(record, watchers.add(watcher))
    return () => {
      watchers.delete(watcher)
      if (!watchers.size && this.#watchers.get(record) === watchers) this.#watchers.delete(record)
    }
  }

  /** For the backend's own functions: tells of every change to a kind of record. */
  watchKind(kind: string, watcher: RecordWatcher): void {
    this.#recordWatchers.set(kind, [...(this.#recordWatchers.get(kind) ?? []), watcher])
  }

  /** Keeps what is to be written when this connection ends; it is kept on disk, for the server may end first. */
  prepareParting(connection: string, uid: string | undefined, writes: PartingWrite[]): void {
    if (uid !== undefined && writes.length) this.#partings.set(connection, { uid, writes })
    else this.#partings.delete(connection)
  }

  part(connection: string): void {
    const parting = this.#partings.get(connection)
    if (!parting) return
    this.#partings.delete(connection)
    for (const { path, value } of parting.writes) {
      runGuarded(`Skipped a write at the end of a connection of ${parting.uid}:`, () => {
        if (this.#isAllowed(parting.uid, path, value)) this.set(path, value)
      })
    }
  }

  /** After a start: no connection of the last run is left. */
  partAll(): void {
    for (const connection of [...this.#partings.keys()]) this.part(connection)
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

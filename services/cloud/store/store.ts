import type { DatabaseSync, StatementSync } from 'node:sqlite'
import { openDatabase } from './open-database.ts'

/**
 * Everything that the cloud keeps, in one SQLite file. Changes are written at once and put on disk together at the end
 * of the event loop's turn; `whenKept` holds back whatever tells of them until then.
 */
export class Store {
  readonly #database: DatabaseSync
  readonly #write: StatementSync
  readonly #delete: StatementSync
  readonly #read: StatementSync
  #isWriting = false
  #held: (() => void)[] = []

  constructor(file: string) {
    this.#database = openDatabase(file)
    this.#write = this.#database.prepare('INSERT OR REPLACE INTO entries VALUES (?, ?, ?)')
    this.#delete = this.#database.prepare('DELETE FROM entries WHERE space = ? AND key = ?')
    this.#read = this.#database.prepare('SELECT value FROM entries WHERE space = ? AND key = ?')
  }

  /** A map that outlives the process. An entry is replaced by `set`; a change inside one isn't seen. */
  map<Entry>(space: string): Map<string, Entry> {
    return new KeptMap(this.entries<Entry>(space), (key, entry) => {
      this.write(space, key, entry === undefined ? undefined : JSON.stringify(entry))
    })
  }

  /** Everything that was written as JSON in this space. */
  *entries<Entry>(space: string): Generator<[key: string, entry: Entry]> {
    const rows = this.#database.prepare('SELECT key, value FROM entries WHERE space = ?').iterate(space)
    for (const { key, value } of rows) yield [key as string, JSON.parse(value as string) as Entry]
  }

  /** Writes one entry; for nothing, removes it. */
  write(space: string, key: string, value: string | Uint8Array | undefined): void {
    if (!this.#isWriting) {
      this.#database.exec('BEGIN')
      this.#isWriting = true
      // A failure ends the process: memory would be ahead of the disk, and nobody has been told of the change yet.
      setImmediate(() => this.#keep())
    }
    if (value === undefined) this.#delete.run(space, key)
    else this.#write.run(space, key, value)
  }

  /** One entry that isn't held in memory, such as a picture. */
  read(space: string, key: string): string | Uint8Array | undefined {
    return this.#read.get(space, key)?.value as string | Uint8Array | undefined
  }

  /** Runs `tell` once everything written so far is on disk; at once when it already is. */
  whenKept(tell: () => void): void {
    if (this.#isWriting) this.#held.push(tell)
    else tell()
  }

  close(): void {
    this.#keep()
    this.#database.close()
  }

  #keep(): void {
    if (!this.#isWriting) return
    this.#database.exec('COMMIT')
    this.#isWriting = false
    const held = this.#held
    this.#held = []
    for (const tell of held) tell()
  }
}

class KeptMap<Entry> extends Map<string, Entry> {
  readonly #keep: (key: string, entry: Entry | undefined) => void

  constructor(entries: Iterable<[string, Entry]>, keep: (key: string, entry: Entry | undefined) => void) {
    super()
    for (const [key, entry] of entries) super.set(key, entry)
    this.#keep = keep
  }

  override set(key: string, entry: Entry): this {
    this.#keep(key, entry)
    return super.set(key, entry)
  }

  override delete(key: string): boolean {
    if (this.has(key)) this.#keep(key, undefined)
    return super.delete(key)
  }
}

import type { Documents, StoredDocument } from './documents.ts'

type KeysOf = (document: StoredDocument) => string[] | undefined

/** Indexes a collection's documents by their content, such as a room's members. */
export class DocumentIndex {
  readonly #found = new Map<string, Map<string, StoredDocument>>()
  readonly #keysOf: KeysOf

  constructor(documents: Documents, collection: string, keysOf: KeysOf) {
    this.#keysOf = keysOf
    for (const document of documents.list(collection)) this.#enter(document)
    documents.watch(collection, (changes) => {
      for (const { before, after } of changes) {
        if (before) for (const key of keysOf(before) ?? []) this.#found.get(key)?.delete(before.path)
        if (after) this.#enter(after)
      }
    })
  }

  get(key: string): StoredDocument[] {
    return [...(this.#found.get(key)?.values() ?? [])]
  }

  #enter(document: StoredDocument): void {
    for (const key of this.#keysOf(document) ?? []) {
      const documents = this.#found.get(key) ?? new Map<string, StoredDocument>()
      this.#found.set(key, documents.set(document.path, document))
    }
  }
}

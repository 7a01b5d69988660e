import { type JsonRecord, listOf } from '../http/parse.ts'
import { type Access, refusal } from '../rules/access.ts'
import type { Change, Documents } from './documents.ts'
import { parseWrite } from './write.ts'

/** Carries out a client's writes when the access table allows every one of them. */
export function commitFor(documents: Documents, access: Access, uid: string | undefined, writes: unknown) {
  return documents.commit(listOf(writes, 'writes').map(parseWrite), (change: Change) => {
    if (!access.mayChange(uid, change)) throw refusal(change.path)
  })
}

/** One client's writes: a greeting first, then one answer for each batch. */
export class WriteStream {
  readonly #commit: (writes: unknown) => object
  readonly #send: (message: object) => void
  #count = 0

  constructor(commit: (writes: unknown) => object, send: (message: object) => void) {
    this.#commit = commit
    this.#send = send
  }

  receive({ writes }: JsonRecord): void {
    const streamToken = Buffer.from(String(this.#count++)).toString('base64')
    this.#send(this.#count === 1 ? { streamId: 'writes', streamToken } : { streamToken, ...this.#commit(writes) })
  }

  end(): void {
    // Nothing runs between two batches.
  }
}

import type { Accounts } from '../accounts/accounts.ts'
import { type JsonRecord, listOf } from '../http/parse.ts'
import { refusal } from '../http/request-error.ts'
import type { Client, Limits } from '../limits/limits.ts'
import type { Access } from '../rules/access.ts'
import type { Documents } from './documents.ts'
import { collectionOf } from './name.ts'
import { parseWrite, sizeOf } from './write.ts'

const maxWrites = 20

export interface WriteTools {
  documents: Documents
  access: Access
  accounts: Accounts
  limits: Limits
}

/** Commits a client's writes if the access table allows all of them. */
export function commitFor({ documents, access, accounts, limits }: WriteTools, client: Client, given: unknown) {
  const { uid } = client
  const writes = listOf(given, 'writes', maxWrites).map(parseWrite)
  for (const { path, fields, mask } of writes) {
    if (fields && uid === undefined) throw refusal(path)
    limits.take('changes', client)
    if (fields && collectionOf(path) === 'mail') {
      fields.sender = { stringValue: accounts.get(uid!)!.email }
      mask?.push(['sender'])
    }
  }
  return documents.commit(writes, {
    mayRead: (path, document) => access.mayGet(uid, path, document),
    check(change) {
      if (!access.mayChange(uid, change)) throw refusal(change.path)
      const { path, before, after } = change
      if (collectionOf(path) === 'mail') limits.take('invitations', client)
      if (after) limits.take('growth', client, Math.max(0, sizeOf(after.fields) - (before ? sizeOf(before.fields) : 0)))
    },
  })
}

/** One client's write stream: a handshake, then one response per batch. */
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
    // The stream holds no resources between batches.
  }
}

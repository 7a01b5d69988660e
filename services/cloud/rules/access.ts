import type { Change, StoredDocument } from '../documents/documents.ts'
import { documentAccess, pictureAccess, recordAccess } from './access-table.ts'
import type { Condition, AccessRequest } from './conditions.ts'

type Knowledge = Pick<AccessRequest, 'find' | 'know' | 'isVerified'>
type Asked = Partial<Pick<AccessRequest, 'stored' | 'written'>>

/** Checks requests against the access table. */
export class Access {
  readonly #knowledge: Knowledge

  constructor(knowledge: Knowledge) {
    this.#knowledge = knowledge
  }

  mayGet(uid: string | undefined, path: string, document: StoredDocument | undefined): boolean {
    return this.#ask(documentAccess, path, 'get', uid, { stored: document?.data })
  }

  mayList(uid: string | undefined, collection: string): boolean {
    return this.#ask(documentAccess, `${collection}/any`, 'list', uid, {})
  }

  mayChange(uid: string | undefined, { path, before, after }: Change): boolean {
    const action = !after ? 'delete' : before ? 'update' : 'create'
    return this.#ask(documentAccess, path, action, uid, { stored: before?.data, written: after?.data })
  }

  mayReadRecord(uid: string | undefined, path: string): boolean {
    return this.#ask(recordAccess, path, 'read', uid, {})
  }

  mayWriteRecord(uid: string | undefined, path: string, asked: Asked): boolean {
    return this.#ask(recordAccess, path, 'write', uid, asked)
  }

  mayWritePicture(uid: string | undefined, path: string): boolean {
    return this.#ask(pictureAccess, path, 'write', uid, {})
  }

  #ask<Action extends string>(
    table: Record<string, { [Name in Action]?: Condition }>,
    path: string,
    action: Action,
    uid: string | undefined,
    asked: Asked,
  ): boolean {
    for (const [pattern, row] of Object.entries(table)) {
      const ids = matchPath(pattern, path)
      if (!ids) continue
      const condition = row[action]
      return Boolean(condition?.({ uid, ids, stored: asked.stored, written: asked.written, ...this.#knowledge }))
    }
    return false
  }
}

/** Matches a path against a pattern and returns the values of its {placeholders}. */
function matchPath(pattern: string, path: string): Record<string, string> | undefined {
  const [names, parts] = [pattern.split('/'), path.split('/')]
  if (names.length !== parts.length) return undefined
  const ids: Record<string, string> = {}
  for (const [place, name] of names.entries()) {
    const part = parts[place]!
    if (name.startsWith('{')) ids[name.slice(1, -1)] = part
    else if (name !== part) return undefined
  }
  return ids
}

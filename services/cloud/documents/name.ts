import { textOf } from '../http/parse.ts'
import { RequestError } from '../http/request-error.ts'

/**
 * A document's full name: project and database (`root`), then the path. Only the path identifies the document here. The
 * root is kept because each client expects its own in responses.
 */
export interface Name {
  root: string
  path: string
}

export function parseName(given: unknown): Name {
  const name = textOf(given, 'a document name')
  const [, root, path] = /^(projects\/[^/]+\/databases\/\(default\)\/documents)(?:\/(.+))?$/.exec(name) ?? []
  if (!root) throw new RequestError('INVALID_ARGUMENT', `${name} is no document name`)
  return { root, path: path ?? '' }
}

export const collectionOf = (path: string): string => path.slice(0, path.lastIndexOf('/'))

import { textOf } from '../http/parse.ts'
import { RequestError } from '../http/request-error.ts'

/**
 * Clients name a document by project, database and path. There is one cloud, so inside only the path counts; the root
 * is kept beside it, because each client wants its own names back.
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

import { isDeepStrictEqual } from 'node:util'
import { isRecord, listOf, recordOf, textOf } from '../http/parse.ts'
import { RequestError } from '../http/request-error.ts'
import { parseFieldPath } from './field-path.ts'
import { type Data, type Plain, toPlain } from './plain.ts'
import { parseValue } from './value.ts'

type Filter = (data: Data) => boolean

const maxFilters = 10

export interface Query {
  collection: string
  matches: Filter
}

/** Parses a structured query: one collection, with equality and array-contains filters joined by AND. */
export function parseQuery(parent: string, given: unknown): Query {
  const { from, where, orderBy, ...more } = recordOf(given, 'a query')
  const selector = recordOf(listOf(from, 'from')[0], 'from')
  const isPlain = listOf(orderBy, 'orderBy').every((order) => JSON.stringify(order).includes('"__name__"'))
  if (selector.allDescendants || !isPlain || Object.keys(more).length) throw unsupported(given)
  const collection = textOf(selector.collectionId, 'collectionId')
  return { collection: parent ? `${parent}/${collection}` : collection, matches: parseFilter(where) }
}

function parseFilter(given: unknown): Filter {
  if (given === undefined) return () => true
  const { compositeFilter } = recordOf(given, 'where')
  if (compositeFilter) {
    const { op, filters } = recordOf(compositeFilter, 'compositeFilter')
    if (op !== 'AND') throw unsupported(given)
    const all = listOf(filters, 'filters', maxFilters).map(parseFieldFilter)
    return (data) => all.every((matches) => matches(data))
  }
  return parseFieldFilter(given)
}

function parseFieldFilter(given: unknown): Filter {
  const { fieldFilter } = recordOf(given, 'a filter')
  const { op, field, value } = recordOf(fieldFilter ?? {}, 'fieldFilter')
  const test = tests.get(textOf(op, 'op'))
  if (!test) throw unsupported(given)
  const wanted = toPlain(parseValue(value))
  const path = parseFieldPath(recordOf(field, 'field').fieldPath)
  return (data) => {
    let found: Plain = data
    for (const name of path) found = isRecord(found) ? (found[name] as Plain) : undefined
    return found !== undefined && test(found, wanted)
  }
}

const tests = new Map<string, (found: Plain, wanted: Plain) => boolean>([
  ['EQUAL', isDeepStrictEqual],
  ['ARRAY_CONTAINS', (found, wanted) => Array.isArray(found) && found.some((one) => isDeepStrictEqual(one, wanted))],
])

const unsupported = (query: unknown) =>
  new RequestError('UNIMPLEMENTED', `The local cloud can't answer this query: ${JSON.stringify(query)}`)

import { listOf, recordOf, textOf } from '../http/parse.ts'
import { RequestError } from '../http/request-error.ts'
import { getField, parseFieldPath } from './field-path.ts'
import { type Fields, isEqual, parseValue, type Value } from './value.ts'

type Filter = (fields: Fields) => boolean

export interface Query {
  collection: string
  matches: Filter
}

/** Reads a structured query: one collection with conditions of equality and array membership, all of which must hold. */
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
  const { compositeFilter, fieldFilter } = recordOf(given, 'where')
  if (compositeFilter) {
    const { op, filters } = recordOf(compositeFilter, 'compositeFilter')
    if (op !== 'AND') throw unsupported(given)
    const all = listOf(filters, 'filters').map(parseFilter)
    return (fields) => all.every((matches) => matches(fields))
  }
  const { op, field, value } = recordOf(fieldFilter ?? {}, 'fieldFilter')
  const test = tests[String(op)]
  if (!test) throw unsupported(given)
  const wanted = parseValue(value)
  const path = parseFieldPath(textOf(recordOf(field, 'field').fieldPath, 'fieldPath'))
  return (fields) => {
    const found = getField(fields, path)
    return found !== undefined && test(found, wanted)
  }
}

const tests: Record<string, (found: Value, wanted: Value) => boolean> = {
  EQUAL: isEqual,
  ARRAY_CONTAINS: (found, wanted) => found.arrayValue?.values?.some((one) => isEqual(one, wanted)) ?? false,
}

const unsupported = (query: unknown) =>
  new RequestError('UNIMPLEMENTED', `The local cloud can't answer this query: ${JSON.stringify(query)}`)

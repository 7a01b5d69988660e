import { textOf } from '../http/parse.ts'
import { RequestError } from '../http/request-error.ts'
import { checkFieldName, deepestNesting, type Fields, type Value } from './value.ts'

const longestPath = 1500

/** Splits a path such as a.`b.c` into its field names. */
export function parseFieldPath(given: unknown): string[] {
  const path = textOf(given, 'a field path')
  const parts = path.length > longestPath ? [] : [...path.matchAll(/`((?:[^`\\]|\\.)*)`|([^.]+)/g)]
  if (!parts.length || parts.length > deepestNesting)
    throw new RequestError('INVALID_ARGUMENT', 'This is no field path')
  return parts.map(([, quoted, plain]) => checkFieldName(quoted?.replace(/\\(.)/g, '$1') ?? plain!))
}

export function getField(fields: Fields, path: string[]): Value | undefined {
  let value: Value | undefined = { mapValue: { fields } }
  for (const name of path) {
    const inner: Fields = value?.mapValue?.fields ?? {}
    value = Object.hasOwn(inner, name) ? inner[name] : undefined
  }
  return value
}

/** Returns a copy of the fields with one value replaced, or removed if it is undefined. Creates missing parent maps. */
export function withField(fields: Fields, path: string[], value: Value | undefined): Fields {
  const [name, ...rest] = path as [string, ...string[]]
  const inner = fields[name]?.mapValue?.fields
  if (rest.length && !inner && !value) return fields
  const replacement = rest.length ? { mapValue: { fields: withField(inner ?? {}, rest, value) } } : value
  const others = Object.entries(fields).filter(([other]) => other !== name)
  return Object.fromEntries(replacement ? [...others, [name, replacement]] : others)
}

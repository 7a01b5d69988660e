import { isError } from '@orvelle/lib-base/is-error.ts'

/** An error as plain data. */
export type SerializedError = Record<string, unknown>

const standardKinds = [
  'EvalError',
  'RangeError',
  'ReferenceError',
  'SyntaxError',
  'TypeError',
  'URIError',
  'DOMException',
  'AssertionError',
  'SystemError',
]

type Fields = Record<string, unknown>

const isObject = (value: unknown): value is Fields => typeof value === 'object' && value !== null

const asError = (failure: unknown) => (isError(failure) ? failure : new Error(String(failure)))

export function serializeError(failure: unknown): SerializedError {
  return toPlain(asError(failure), []) as SerializedError
}

/** Serializes only the standard fields, for errors whose other fields can't be cloned. */
export function serializeErrorBriefly(failure: unknown): SerializedError {
  const fields = Object.entries(standardFieldsOf(asError(failure))).filter(([key]) => key !== 'cause')
  return Object.fromEntries(fields.map(([key, value]) => [key, typeof value === 'number' ? value : String(value)]))
}

/** Returns the standard fields, which are mostly not enumerable. */
function standardFieldsOf(error: Error): Fields {
  const { name, message, stack, code, cause } = error as Error & { code?: unknown }
  return Object.fromEntries(Object.entries({ name, message, stack, code, cause }).filter(([, value]) => value != null))
}

function toPlain(value: unknown, path: unknown[]): unknown {
  if (!isObject(value)) return value
  if (path.includes(value)) return '[Circular]'
  if (ArrayBuffer.isView(value) || value instanceof ArrayBuffer) return '[object Buffer]'
  if (typeof value.pipe === 'function') return '[object Stream]'
  const inner = [...path, value]
  if (Array.isArray(value)) {
    return value.filter((item) => typeof item !== 'function').map((item) => toPlain(item, inner))
  }
  // Maps, dates and the like are left to the structured clone.
  const isRecord = Object.prototype.toString.call(value) === '[object Object]'
  if (!isRecord && !isError(value)) return value
  const fields = Object.entries(isError(value) ? { ...value, ...standardFieldsOf(value) } : value)
  return Object.fromEntries(
    fields.filter(([, field]) => typeof field !== 'function').map(([key, field]) => [key, toPlain(field, inner)]),
  )
}

/** Rebuilds the error that a host sent, with its original class if that is a standard one. */
export function rebuildError(value: unknown): Error {
  if (value instanceof Error) return value
  if (!isObject(value) || Array.isArray(value) || !('message' in value)) return nonError(value)
  const kind = standardKinds.includes(String(value.name)) ? Reflect.get(globalThis, String(value.name)) : undefined
  const error: Error = typeof kind === 'function' ? new kind() : new Error()
  for (const [key, field] of Object.entries(value)) {
    const isNestedError = isObject(field) && ['name', 'message', 'stack'].every((part) => part in field)
    Object.defineProperty(error, key, {
      value: isNestedError ? rebuildError(field) : field,
      enumerable: !['name', 'message', 'stack', 'cause'].includes(key),
      configurable: true,
      writable: true,
    })
  }
  return error
}

function nonError(value: unknown): Error {
  const error = new Error(textOf(value))
  error.name = 'NonError'
  return error
}

function textOf(value: unknown): string {
  try {
    return JSON.stringify(value) ?? String(value)
  } catch {
    // JSON.stringify throws for cycles and BigInts.
    return String(value)
  }
}

import { isError } from '@orvelle/lib-base/is-error.ts'

const secretKey = /token|password|secret|authorization|cookie|credential|invite-?id/i

const ownErrorFields = new Set(['name', 'message', 'stack', 'cause'])

/** A context with more objects than this is a live object that was logged by mistake, so it is truncated. */
const objectLimit = 1000

/** Known by name: asking for the class itself would load all of Node's fetch at the first log record. */
const isHeaders = (value: object): value is Headers => Object.prototype.toString.call(value) === '[object Headers]'

/**
 * Returns a plain-data copy for logging, with "[redacted]" for every value whose key looks secret. Errors stay errors,
 * with their name, message and stack. Never throws.
 */
export function maskSecrets(value: unknown): unknown {
  const parents: object[] = []
  let objects = 0

  const copy = (value: unknown): unknown => {
    if (typeof value === 'function' || typeof value === 'symbol') return undefined
    if (typeof value === 'bigint') return String(value)
    if (typeof value !== 'object' || value === null) return value
    if (ArrayBuffer.isView(value)) return `[${value.byteLength} bytes]`
    if (parents.includes(value)) return '[circular]'
    if (++objects > objectLimit) return '[left out]'
    parents.push(value)
    try {
      return copyObject(value)
    } catch {
      return '[unreadable]' // a getter threw
    } finally {
      parents.pop()
    }
  }

  const copyObject = (value: object): unknown => {
    if (isError(value)) return copyError(value)
    if (Array.isArray(value)) return value.map(copy)
    if (value instanceof Map) return copyEntries([...value].map(([key, entry]) => [String(key), entry]))
    if (value instanceof Set) return [...value].map(copy)
    if ('toJSON' in value && typeof value.toJSON === 'function') return copy(value.toJSON())
    if (isHeaders(value)) return copyEntries([...value])
    return copyEntries(Object.entries(value))
  }

  const copyEntries = (entries: [string, unknown][]) =>
    Object.fromEntries(entries.map(([key, entry]) => [key, secretKey.test(key) ? '[redacted]' : copy(entry)]))

  const copyError = (error: Error): Error => {
    const masked = new Error(error.message, 'cause' in error ? { cause: copy(error.cause) } : {})
    Object.defineProperty(masked, 'name', { value: error.name })
    Object.defineProperty(masked, 'stack', { value: error.stack })
    return Object.assign(masked, copyEntries(Object.entries(error).filter(([key]) => !ownErrorFields.has(key))))
  }

  return copy(value)
}

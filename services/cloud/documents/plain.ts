import type { Fields, Value } from './value.ts'

/** A document's content as plain data. */
export type Plain = null | boolean | number | string | undefined | Timestamp | Plain[] | { [name: string]: Plain }
export type Data = Record<string, Plain>

/** A class, so that no map in a client's document can be mistaken for a timestamp. */
export class Timestamp {
  readonly seconds: number
  readonly nanoseconds: number

  constructor(seconds: number, nanoseconds: number) {
    this.seconds = seconds
    this.nanoseconds = nanoseconds
  }
}

export const toData = (fields: Fields): Data =>
  Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, toPlain(value)]))

export function toFields(data: object): Fields {
  const given = Object.entries(data as Data).filter(([, value]) => value !== undefined)
  return Object.fromEntries(given.map(([name, value]) => [name, toValue(value)]))
}

export const timestampAt = (ms: number) => new Timestamp(Math.floor(ms / 1000), (ms % 1000) * 1_000_000)

export function toPlain(value: Value): Plain {
  if (value.mapValue) return toData(value.mapValue.fields ?? {})
  if (value.arrayValue) return (value.arrayValue.values ?? []).map(toPlain)
  if (value.integerValue !== undefined) return Number(value.integerValue)
  if (value.doubleValue !== undefined) return Number(value.doubleValue)
  if (value.timestampValue !== undefined) return toTimestamp(value.timestampValue)
  return value.stringValue ?? value.booleanValue ?? null
}

function toValue(plain: Plain): Value {
  if (plain === null || plain === undefined) return { nullValue: null }
  if (typeof plain === 'string') return { stringValue: plain }
  if (typeof plain === 'boolean') return { booleanValue: plain }
  if (typeof plain === 'number') {
    return Number.isSafeInteger(plain) ? { integerValue: String(plain) } : { doubleValue: plain }
  }
  if (Array.isArray(plain)) return { arrayValue: { values: plain.map(toValue) } }
  return plain instanceof Timestamp ? { timestampValue: toText(plain) } : { mapValue: { fields: toFields(plain) } }
}

function toTimestamp(text: string): Timestamp {
  const nanoseconds = Number((/\.(\d+)/.exec(text)?.[1] ?? '').padEnd(9, '0'))
  return new Timestamp(Math.floor(Date.parse(text) / 1000), nanoseconds)
}

const toText = ({ seconds, nanoseconds }: Timestamp): string =>
  `${new Date(seconds * 1000).toISOString().slice(0, 19)}.${String(nanoseconds).padStart(9, '0')}Z`

import { createHash } from 'node:crypto'
import { RequestError } from '../http/request-error.ts'

/** A value of the realtime database. An empty object is the same as null. */
export type Tree = null | string | number | boolean | { [key: string]: Tree }

const deepestNesting = 32

export function partsOf(path: string): string[] {
  const parts = path.split('/').filter(Boolean)
  if (parts.length > deepestNesting) throw new RequestError('INVALID_ARGUMENT', 'The path is too deep')
  return parts
}

export function read(tree: Tree, path: string[]): Tree {
  let found = tree
  for (const key of path) found = (isBranch(found) && Object.hasOwn(found, key) ? found[key] : null) ?? null
  return found
}

/** A copy of the tree with one value replaced. */
export function replace(tree: Tree, path: string[], value: Tree): Tree {
  const [key, ...rest] = path
  if (key === undefined) return value
  const { [checkKey(key)]: old = null, ...others } = isBranch(tree) ? tree : {}
  const child = replace(old, rest, value)
  if (child !== null) return { ...others, [key]: child }
  return Object.keys(others).length ? others : null
}

/** Validates a client's value and replaces its server timestamp placeholders. */
export function resolve(given: unknown, now: number, depth = 0): Tree {
  if (depth > deepestNesting) throw new RequestError('INVALID_ARGUMENT', 'The value is nested too deeply')
  if (given === null || given === undefined) return null
  if (typeof given === 'string' || typeof given === 'number' || typeof given === 'boolean') return given
  if (typeof given === 'object' && '.sv' in given) {
    if (given['.sv'] === 'timestamp') return now
    throw new RequestError('UNIMPLEMENTED', 'The only server value is the time')
  }
  const branch: { [key: string]: Tree } = {}
  for (const [key, child] of Object.entries(given)) {
    const value = resolve(child, now, depth + 1)
    if (value !== null) branch[checkKey(key)] = value
  }
  return Object.keys(branch).length ? branch : null
}

/** The hash with which a client's transaction names the value it has. It must match the client's algorithm. */
export function digest(tree: Tree): string {
  if (tree === null) return ''
  const hash = (text: string) => createHash('sha1').update(text).digest('base64')
  if (typeof tree === 'number') {
    const bits = Buffer.alloc(8)
    bits.writeDoubleBE(tree)
    return hash(`number:${bits.toString('hex')}`)
  }
  if (!isBranch(tree)) return hash(`${typeof tree}:${String(tree)}`)
  const keys = Object.keys(tree).sort(compareKeys)
  return hash(keys.map((key) => `:${key}:${digest(tree[key]!)}`).join(''))
}

const isBranch = (tree: Tree): tree is { [key: string]: Tree } => typeof tree === 'object' && tree !== null

function checkKey(key: string): string {
  if (key && key !== '__proto__' && !/[.$#[\]/\p{Cc}]/u.test(key)) return key
  throw new RequestError('INVALID_ARGUMENT', `"${key}" can't be a key`)
}

/** 32-bit integers come first, in numeric order, then the other strings. */
function compareKeys(a: string, b: string): number {
  const [isA, isB] = [isWhole(a), isWhole(b)]
  if (isA && isB) return Number(a) - Number(b) || a.length - b.length
  if (isA !== isB) return isA ? -1 : 1
  return a < b ? -1 : 1
}

const isWhole = (key: string): boolean => /^-?0*\d{1,10}$/.test(key) && Number(key) === (Number(key) | 0)

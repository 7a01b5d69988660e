import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'
import { maskSecrets } from './mask-secrets.ts'

const ring: Record<string, unknown> = { name: 'ring' }
ring.self = ring

test.each([
  [
    'a key that contains the word, in any case',
    { idToken: 'x', PASSWORD: 1 },
    { idToken: '[redacted]', PASSWORD: '[redacted]' },
  ],
  [
    'every other word',
    { clientSecret: 1, 'Set-Cookie': 1, credentials: {} },
    { clientSecret: '[redacted]', 'Set-Cookie': '[redacted]', credentials: '[redacted]' },
  ],
  [
    'any depth',
    [{ headers: { Authorization: 'Bearer x', host: 'h' } }],
    [{ headers: { Authorization: '[redacted]', host: 'h' } }],
  ],
  [
    'maps, sets and headers',
    { map: new Map([['token', 1]]), set: new Set([1]), headers: new Headers({ cookie: 'x' }) },
    { map: { token: '[redacted]' }, set: [1], headers: { cookie: '[redacted]' } },
  ],
  [
    'objects with a JSON form of their own',
    { at: new Date(0), all: { toJSON: () => ({ token: 1 }) } },
    { at: '1970-01-01T00:00:00.000Z', all: { token: '[redacted]' } },
  ],
  ['cycles', ring, { name: 'ring', self: '[circular]' }],
  [
    'what throws when read',
    {
      a: {
        get b() {
          throw new Error()
        },
      },
      c: 1,
    },
    { a: '[unreadable]', c: 1 },
  ],
  [
    'what has no JSON form',
    { f: () => 1, n: 12n, all: new BigInt64Array(2) },
    { f: undefined, n: '12', all: '[16 bytes]' },
  ],
  ['plain values', ['token', 1, null, undefined, true], ['token', 1, null, undefined, true]],
])('masks %s', (_title, value, masked) => {
  expect(maskSecrets(value)).toEqual(masked)
})

test('an error stays an error, without the secrets in its fields and causes', () => {
  const cause = Object.assign(new TypeError('inner'), { config: { headers: { authorization: 'x' } } })
  const error = Object.assign(new Error('outer', { cause }), { code: 'E1', customData: { _tokenResponse: 'x' } })
  const masked = maskSecrets(error) as typeof error

  expect(masked).toBeInstanceOf(Error)
  expect([masked.name, masked.message, masked.stack]).toEqual(['Error', 'outer', error.stack])
  expect({ ...masked }).toEqual({ code: 'E1', customData: { _tokenResponse: '[redacted]' } })
  expect((masked.cause as Error).name).toBe('TypeError')
  expect({ ...(masked.cause as object) }).toEqual({ config: { headers: { authorization: '[redacted]' } } })
  expect(error.customData._tokenResponse).toBe('x')
})

test('an error from another realm is copied into this realm', () => {
  const masked = maskSecrets(runInNewContext(`new RangeError('far')`))
  expect(masked).toBeInstanceOf(Error)
  expect(masked).toMatchObject({ name: 'RangeError', message: 'far' })
})

test('an endless object graph is truncated', () => {
  const endless = (): object => ({
    get next() {
      return endless()
    },
  })
  expect(JSON.stringify(maskSecrets(endless()))).toContain('[left out]')
})

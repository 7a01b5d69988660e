import { mkdtempDisposableSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { findLastRelease } from './find-last-release.ts'
import { publish } from './make-release.ts'
import { readOrMakeKey } from './signing-key.ts'

test('the first release has a new key, and the next one is made only with the same', async () => {
  using folder = mkdtempDisposableSync(path.join(tmpdir(), 'key-'))
  const fileOf = (name: string) => path.join(folder.path, name)
  const key = readOrMakeKey(fileOf('first'), undefined)
  readOrMakeKey(fileOf('other'), undefined)
  const file = fileOf('orvelle-8.12.0.run')
  writeFileSync(file, 'the installer')
  await publish({ version: '8.12.0', file }, key)
  const last = findLastRelease(folder.path)
  const keyIn = (name: string) => readOrMakeKey(fileOf(name), last)
  expect(keyIn('first').equals(key)).toBe(true)
  expect(() => keyIn('other')).toThrow('not the key of the last release')
  expect(() => keyIn('missing')).toThrow('no such file')
})

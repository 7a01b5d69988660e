import { mkdtempDisposableSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { publish } from './make-release.ts'
import { readOrMakeKey } from './signing-key.ts'

test('the first release has a new key, and the next one is made only with the same', async () => {
  using folder = mkdtempDisposableSync(path.join(tmpdir(), 'key-'))
  const keyIn = (name: string) => readOrMakeKey(path.join(folder.path, name), folder.path)
  const key = keyIn('first')
  keyIn('other')
  const file = path.join(folder.path, 'orvelle-8.12.0.run')
  writeFileSync(file, 'the installer')
  await publish({ version: '8.12.0', file }, key)
  expect(keyIn('first').equals(key)).toBe(true)
  expect(() => keyIn('other')).toThrow('not the key of the release')
  expect(() => keyIn('missing')).toThrow('no such file')
})

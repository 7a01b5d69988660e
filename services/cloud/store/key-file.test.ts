import { statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeFolder } from '../testing/test-cloud.ts'
import { readOrMakeKey } from './key-file.ts'

test('a key that is there is read without writing anything, which would fail on a full disk and leave a file', () => {
  const folder = makeFolder()
  const key = readOrMakeKey(join(folder, 'cloud.key'))
  const { mtimeMs } = statSync(folder)
  expect(readOrMakeKey(join(folder, 'cloud.key'))).toBe(key)
  expect(statSync(folder).mtimeMs).toBe(mtimeMs)
})

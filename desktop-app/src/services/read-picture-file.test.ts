import { mkdtemp, rm, truncate, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { readPictureFile } from './read-picture-file.ts'

test('only a regular file of at most 50 MB is read', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'picture-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const file = path.join(folder, 'me.png')
  await writeFile(file, Uint8Array.of(1, 2, 3))
  expect(await readPictureFile(file)).toEqual(Uint8Array.of(1, 2, 3))

  await truncate(file, 50 * 1024 * 1024 + 1)
  for (const refused of [file, '/dev/zero', path.join(folder, 'missing.png')]) {
    expect((await readPictureFile(refused)).length).toBe(0)
  }
})

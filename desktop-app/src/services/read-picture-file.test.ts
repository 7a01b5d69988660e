import { mkdtemp, rm, truncate, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { readPictureFile } from './read-picture-file.ts'

const pngOf = (width: number, height: number) => {
  const header = Buffer.from('89504e470d0a1a0a0000000d494844520000000000000000', 'hex')
  header.writeUInt32BE(width, 16)
  header.writeUInt32BE(height, 20)
  return header
}

test('only a regular file of at most 50 MB and 50 megapixels is read', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'picture-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const [file, long, wide] = ['me.png', 'long.png', 'wide.png'].map((name) => path.join(folder, name))
  await Promise.all([writeFile(file!, pngOf(9000, 5000)), writeFile(long!, pngOf(1, 1))])
  await Promise.all([truncate(long!, 50 * 1024 * 1024 + 1), writeFile(wide!, pngOf(23_000, 23_000))])
  expect(Buffer.from(await readPictureFile(file!))).toEqual(pngOf(9000, 5000))
  for (const refused of [long!, wide!, '/dev/zero', path.join(folder, 'missing.png')]) {
    expect((await readPictureFile(refused)).length).toBe(0)
  }
})

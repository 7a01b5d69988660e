import { spawnSync } from 'node:child_process'
import { mkdtempDisposableSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { keepFilesPrivate, withoutOpenFiles } from './without-open-files.ts'

test("the application's own files are private, but the user's programs keep the user's umask", () => {
  const umask = process.umask(0o027)
  onTestFinished(() => void process.umask(umask))
  keepFilesPrivate()
  using folder = mkdtempDisposableSync(path.join(tmpdir(), 'private-'))
  const file = path.join(folder.path, 'file')
  writeFileSync(file, '')
  expect(statSync(file).mode & 0o777).toBe(0o600)
  expect(spawnSync(...withoutOpenFiles('sh', ['-c', 'umask']), { encoding: 'utf8' }).stdout).toBe('0027\n')
})

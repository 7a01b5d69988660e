import { execFile } from 'node:child_process'
import { mkdirSync, mkdtempDisposableSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { makeInstaller } from './make-release.ts'

test.each([
  ['fails', 'exit 1'],
  ['is ended by a shutdown', 'kill $PPID'],
])('an installation that %s leaves nothing behind, and the last version starts again', async (_, installation) => {
  using folder = mkdtempDisposableSync(path.join(tmpdir(), 'release-'))
  const [staged, current] = ['staged', 'share/orvelle/current'].map((name) => path.join(folder.path, name))
  const started = path.join(folder.path, 'started')
  for (const [version, script] of [
    [staged!, installation],
    [current!, `echo "$@" > '${started}'`],
  ] as const) {
    mkdirSync(version, { recursive: true })
    writeFileSync(path.join(version, 'node'), `#!/bin/sh\n${script}\n`, { mode: 0o700 })
  }
  writeFileSync(path.join(staged!, 'package.json'), '{"version":"99.0.0"}')
  const { file } = await makeInstaller(staged!, folder.path, 1)
  const env = { ...process.env, XDG_DATA_HOME: path.join(folder.path, 'share') }
  await expect(promisify(execFile)('sh', [file, '--user-data-dir=/a b'], { env })).rejects.toThrow()
  const read = () => readFileSync(started, { encoding: 'utf8', flag: 'a+' })
  await expect.poll(read).toBe(`${current}/installer/start.ts --user-data-dir=/a b\n`)
  expect(readdirSync(path.dirname(current!)).sort()).toEqual(['current', 'lock'])
})

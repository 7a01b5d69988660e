import { execFileSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempDisposableSync, readlinkSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'

test.each([
  ['8.9.1.new', '8.10.0.old'],
  ['8.11.0.new', '8.11.0.new'],
])('after the update to %s beside 8.10.0, %s is the current version', (installed, current) => {
  using folder = mkdtempDisposableSync(path.join(tmpdir(), 'install-'))
  const version = path.join(folder.path, installed)
  mkdirSync(path.join(folder.path, '8.10.0.old'))
  symlinkSync('8.10.0.old', path.join(folder.path, 'current'))
  cpSync(import.meta.dirname, path.join(version, 'installer'), { recursive: true })
  symlinkSync(path.join(import.meta.dirname, '../node_modules'), path.join(version, 'node_modules'))
  const env = { ...process.env, XDG_CONFIG_HOME: folder.path, XDG_DATA_HOME: folder.path }
  execFileSync(process.execPath, [path.join(version, 'installer/install.ts'), '--no-start'], { env })
  expect(readlinkSync(path.join(folder.path, 'current'))).toBe(current)
})

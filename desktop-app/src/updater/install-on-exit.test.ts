import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempDisposableSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test, vi } from 'vitest'

test('the installer runs after the application has exited', async () => {
  using folder = mkdtempDisposableSync(path.join(tmpdir(), 'install-'))
  const installer = path.join(folder.path, 'installer')
  const mark = path.join(folder.path, 'installed')
  writeFileSync(installer, `#!/bin/sh\ntouch '${mark}'\n`, { mode: 0o700 })
  const module = path.join(import.meta.dirname, 'install-on-exit.ts')
  const program = `
    const { installOnExit } = await import(${JSON.stringify(module)})
    installOnExit('/never/downloaded')
    installOnExit(${JSON.stringify(installer)})`
  execFileSync(process.execPath, ['--input-type=module', '--eval', program])
  await vi.waitFor(() => expect(existsSync(mark)).toBe(true))
})

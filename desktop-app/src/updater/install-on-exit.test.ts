import { execFileSync } from 'node:child_process'
import { hash } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempDisposableSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'

const install = "installOnExit({ file, sha512: '' }); installOnExit({ file, sha512 })"

test.each([
  ['after a quit, without a start', install, '--no-start'],
  ['on request, with a start', `${install}; startAfterInstall()`, '--user-data-dir=/a'],
  ['not at all if it has changed', `${install}; writeFileSync(file, '#!/bin/sh')`, undefined],
])('the installer runs once the application has exited: %s', async (_when, steps, args) => {
  using folder = mkdtempDisposableSync(path.join(tmpdir(), 'install-'))
  const file = path.join(folder.path, 'installer')
  const mark = path.join(folder.path, 'installed')
  const script = `#!/bin/sh\necho "$@" > '${mark}.draft'; mv '${mark}.draft' '${mark}'\n`
  writeFileSync(file, script, { mode: 0o700 })
  mkdirSync(path.join(folder.path, 'Orvelle/logs'), { recursive: true })
  const program = path.join(folder.path, 'program.mjs')
  writeFileSync(
    program,
    `import { writeFileSync } from 'node:fs'
    const { installOnExit, startAfterInstall } = await import('${path.join(import.meta.dirname, 'install-on-exit.ts')}')
    const [file, sha512] = ${JSON.stringify([file, hash('sha512', script, 'base64')])}
    ${steps}`,
  )
  const words = [program, 'orvelle://invite/a', '--user-data-dir=/a']
  const env = { ...process.env, XDG_CONFIG_HOME: folder.path }
  execFileSync(process.execPath, words, { env, stdio: 'ignore' })
  if (args) await expect.poll(() => readFileSync(mark, 'utf8').trim()).toBe(args)
  else expect(existsSync(path.join(folder.path, 'Orvelle/logs/installer.log'))).toBe(false)
})

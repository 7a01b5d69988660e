import path from 'node:path'
import { ESLint } from 'eslint'
import tseslint from 'typescript-eslint'
import { expect, test } from 'vitest'

// The project's own configuration, without the type information that only files on the disk have.
const eslint = new ESLint({
  cwd: path.resolve(import.meta.dirname, '..'),
  overrideConfig: tseslint.configs.disableTypeChecked as ESLint.Options['overrideConfig'],
})

test.each([
  ['refuses', 'packages/lib-new', `import '@orvelle/shell/electron.ts'`],
  ['refuses', 'packages/lib-new', `export * from '@orvelle/proc-gallery/src/main.ts'`],
  ['refuses', 'packages/lib-base', `import { delay } from 'es-toolkit'`],
  ['refuses', 'packages/lib-ipc', `import type { A } from '@orvelle/lib-design/a.ts'`],
  ['refuses', 'packages/proc-new', `import '../lib-ipc/rpc/create-proxy.ts'`],
  ['refuses', 'packages/proc-new', `await import('@orvelle/proc-gallery/src/main.ts')`],
  ['refuses', 'packages/proc-new', 'await import(`../proc-gallery/${name}.ts`)'],
  ['refuses', 'packages/proc-new', `type A = import('@orvelle/shell/electron.ts').BrowserWindow`],
  ['refuses', 'packages/proc-new', `import fs from 'fs'`],
  ['refuses', 'platform/new', `import '@orvelle/lib-ipc/rpc/create-proxy.ts'`],
  ['refuses', 'services/new', `import '@orvelle/cloud/start.ts'`],
  ['refuses', 'services/cloud', `import '@orvelle/lib-design/a.ts'`],
  ['refuses', 'desktop-app', `import '@lydell/node-pty'`],
  ['refuses', 'desktop-app', `import { app } from 'electron'`],
  ['refuses', 'services/cloud', `import { get } from 'node:http'`],
  ['refuses', 'packages/lib-ipc/rpc', `import type { A } from '../contracts/a.ts'`],
  ['refuses', 'packages/lib-ipc/helpers', `import '../new-folder/a.ts'`],
  ['allows', 'packages/lib-ipc/rpc', `import './own.ts'; import '../contracts/types/a.ts'`],
  ['allows', 'desktop-app', `import '@orvelle/native/native-desktop.ts'`],
  ['allows', 'platform/shell', `import '@orvelle/lib-base/scope.ts'`],
  ['allows', 'packages/proc-new', `import '@orvelle/lib-ipc/rpc/create-proxy.ts'; import './own.ts'`],
  ['allows', 'packages/proc-new', `import type { Point } from 'electron'`],
])('the linter %s in %s: %s', async (verdict, workspace, code) => {
  const [result] = await eslint.lintText(code, { filePath: `${workspace}/file.ts` })
  expect(result!.fatalErrorCount).toBe(0)
  expect(result!.messages.some(({ ruleId }) => ruleId === 'orvelle/imports')).toBe(verdict === 'refuses')
})

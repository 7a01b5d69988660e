import { mkdtempDisposableSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { app } from '@orvelle/shell/electron.ts'
import { expect, test } from 'vitest'
import { loadInstallationSettings } from './load-settings.ts'
import { readConfigFile, sharedFile } from './read-config-file.ts'

const defaults = { enabled: true, logLevel: 1, vmodule: '*/webrtc/*=-2' }

function read(text?: string) {
  using folder = mkdtempDisposableSync(path.join(tmpdir(), 'config-'))
  const file = path.join(folder.path, 'config.json')
  if (text !== undefined) writeFileSync(file, text)
  return readConfigFile(file, defaults)
}

test('a file changes only the fields that it holds', () => {
  expect(read()).toBeUndefined()
  expect(read('{"enabled":false,"other":7}')).toEqual({ ...defaults, enabled: false })
})

test('a field that is null or of the wrong type loses only itself', () => {
  expect(read('{"enabled":false,"logLevel":"2","vmodule":null}')).toEqual({ ...defaults, enabled: false })
})

test.each([
  ['not json', "config.json can't be read"],
  ['null', 'config.json must hold a JSON object'],
])('%s is rejected with the reason', (text, fault) => expect(() => read(text)).toThrow(fault))

test("a shared file doesn't follow the folder that an instance is given", () => {
  const file = sharedFile('custom-config.json')
  expect(path.dirname(file)).toBe(app.getPath('userData'))
  app.setPath('userData', '/elsewhere')
  expect(sharedFile('custom-config.json')).toBe(file)
})

test('invalid installation settings are named in the error', () => {
  using folder = mkdtempDisposableSync(path.join(tmpdir(), 'settings-'))
  expect(loadInstallationSettings(folder.path).networkProbeHost).toBe('localhost')
  writeFileSync(path.join(folder.path, 'settings.json'), '{"cloudPort":"1","colour":1}')
  expect(() => loadInstallationSettings(folder.path)).toThrow('"colour" is no setting; "cloudPort" must be a number')
})

import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { addToProfile, extensionId } from './profile-extension.ts'

test('enters the extension of this version into a profile once, and leaves the rest as it is', () => {
  const profile = mkdtempSync(path.join(tmpdir(), 'orvelle-profile-'))
  onTestFinished(() => rmSync(profile, { recursive: true }))
  const read = () => JSON.parse(readFileSync(path.join(profile, 'Default/Preferences'), 'utf8')) as object
  const [earlier, current] = ['/versions/1/windows', '/versions/2/windows']
  const withExtension = (folder: string) => ({
    extensions: { settings: { [extensionId(folder)]: { location: 4, path: folder } } },
  })
  addToProfile(profile, earlier)
  expect(read()).toEqual(withExtension(earlier))
  addToProfile(profile, current)
  addToProfile(profile, current)
  expect(read()).toEqual(withExtension(current))
})

import { globSync, mkdtempSync, readFileSync, rmSync, truncateSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { copyExtensions, extensionId, prepareProfile } from './profile-extension.ts'

function makeProfile(): string {
  const profile = mkdtempSync(path.join(tmpdir(), 'orvelle-profile-'))
  onTestFinished(() => rmSync(profile, { recursive: true }))
  return profile
}

test('enters the extension of this version into a profile once, and leaves the rest as it is', () => {
  const profile = makeProfile()
  const read = () => JSON.parse(readFileSync(path.join(profile, 'Default/Preferences'), 'utf8')) as object
  const [earlier, current] = ['/versions/1/windows', '/versions/2/windows']
  const withExtension = (folder: string) => ({
    spellcheck: { dictionaries: [], dictionary: '' },
    extensions: { settings: { [extensionId(folder)]: { location: 4, path: folder } } },
  })
  prepareProfile(profile, earlier)
  expect(read()).toEqual(withExtension(earlier))
  prepareProfile(profile, current)
  prepareProfile(profile, current)
  expect(read()).toEqual(withExtension(current))
})

test('a start repairs copied extensions that a power cut has emptied', () => {
  const profile = makeProfile()
  const read = (folder: string) => globSync(`${folder}/*/*`).map((file) => readFileSync(file, 'utf8'))
  const folder = copyExtensions(profile)
  const content = read(folder)
  for (const file of globSync(`${folder}/*/*`)) truncateSync(file)
  expect(copyExtensions(profile)).toBe(folder)
  expect(read(folder)).toEqual(content)
  expect(content).not.toContain('')
})

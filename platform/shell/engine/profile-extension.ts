import { hash } from 'node:crypto'
import { cpSync, existsSync, globSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import path from 'node:path'

/** The part of Chromium's preferences that lists the extensions by id. */
interface Preferences {
  extensions?: { settings?: Record<string, { location?: number; path?: string }> }
}

/** Chromium's number for an extension that was loaded from a folder. Only ours are in the profile. */
const fromFolder = 4

const ownExtensions = path.join(import.meta.dirname, 'extensions')

/**
 * Copies the extensions into Chromium's profile and returns their folder. As a snap, Chromium can't read other hidden
 * folders of the home folder, and installed versions are in one. Changed extensions get another folder, and so new ids.
 */
export function copyExtensions(profile: string): string {
  const files = globSync('*/*', { cwd: ownExtensions }).sort()
  const content = files.map((file) => readFileSync(path.join(ownExtensions, file), 'utf8'))
  const folder = path.join(profile, `orvelle-extensions-${hash('sha1', content.join()).slice(0, 12)}`)
  if (existsSync(folder)) return folder
  cpSync(ownExtensions, `${folder}.new`, { recursive: true })
  renameSync(`${folder}.new`, folder)
  return folder
}

/** The id that Chromium gives to the extension in this folder. */
export function extensionId(folder: string): string {
  const digits = hash('sha256', folder).slice(0, 32)
  return digits.replace(/./g, (digit) => 'abcdefghijklmnop'[Number.parseInt(digit, 16)]!)
}

/**
 * Enters an extension into a profile that Chromium is about to open, in place of those of an earlier version. An
 * application that is installed later also gets an entry in the desktop's menu, for which Chromium starts nine processes.
 */
export function addToProfile(profile: string, folder: string): void {
  const file = path.join(profile, 'Default/Preferences')
  const preferences = existsSync(file) ? parse(readFileSync(file, 'utf8')) : {}
  if (!preferences) return // Chromium starts with new ones, and the extension is installed later.
  const { settings = {} } = (preferences.extensions ??= {})
  const id = extensionId(folder)
  if (settings[id]) return
  const others = Object.entries(settings).filter(([, { location }]) => location !== fromFolder)
  preferences.extensions.settings = { ...Object.fromEntries(others), [id]: { location: fromFolder, path: folder } }
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(`${file}.new`, JSON.stringify(preferences))
  renameSync(`${file}.new`, file)
}

function parse(text: string): Preferences | undefined {
  try {
    return JSON.parse(text) as Preferences
  } catch {
    return undefined
  }
}

import path from 'node:path'
import { readInstallationSettings } from '@orvelle/lib-ipc/settings/installation-settings.ts'
import { readJsonFile } from './read-json-file.ts'

/** An installed version brings the settings that it was packaged with. */
const packagedSettings = path.join(import.meta.dirname, '../../settings.json')

/** Reads `settings.json` and the environment. Throws an error that lists the invalid entries. */
export function loadInstallationSettings(userDataFolder: string) {
  const file = path.join(userDataFolder, 'settings.json')
  return readInstallationSettings(readJsonFile(file) ?? {}, process.env, readJsonFile(packagedSettings))
}

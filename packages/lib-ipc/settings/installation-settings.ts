/**
 * Every value that an installation may change, with its default and what it is for. The defaults serve the local
 * services that come with the application. `settings.json` in the user data folder overrides them, and above it the
 * environment: `cloudPort` is ORVELLE_CLOUD_PORT there.
 */
const table = {
  cloudPort: [21080, 'port of the local cloud on this machine; 0 uses the Firebase project named below'],
  errorReportAddress: [
    '',
    'address of the error-report service with its public key (a Sentry DSN); empty sends no reports',
  ],
  blockedErrorText: ['', 'exact text of one harmless error that is never reported'],
  blockedErrorFile: ['', 'file of the last stack frame of that harmless error'],
  formerDeviceIdKey: [
    '',
    'local storage key under which an earlier analytics client kept the device id; empty if none did',
  ],
  supportUrl: ['https://orvelle.example/support', 'form for requests to support'],
  knowledgeBaseUrl: ['https://orvelle.example/docs', 'documentation for users'],
  releaseNotesUrl: ['https://orvelle.example/releases', 'release notes'],
  calendarAddonUrl: ['https://orvelle.example/calendar', 'calendar add-on'],
  loginPagesHost: ['', 'host of the sign-in pages of the production cloud project; empty for the local cloud'],
  devLoginPagesHost: ['', 'host of the sign-in pages of the development cloud project; empty for the local cloud'],
  updateServerUrl: ['https://orvelle.example/updates', 'folder of the update feed and of the release notes'],
  updatePublisherKey: [
    '',
    'public Ed25519 key (DER, in base64) that every update must be signed with; without it none is accepted',
  ],
  mediaAccessStatus: [
    '',
    'answer to pages that ask for the access to microphone, camera and screen, such as "denied"; empty asks the system',
  ],
} satisfies Record<string, readonly [default_: string | number | boolean, purpose: string]>

type Widened<T> = T extends string ? string : T extends number ? number : boolean

export type InstallationSettings = { readonly [Name in keyof typeof table]: Widened<(typeof table)[Name][0]> }

const names = Object.keys(table) as (keyof InstallationSettings)[]

export const environmentNameOf = (name: string) =>
  `ORVELLE_${name.replace(/[A-Z]/g, (letter) => `_${letter}`).toUpperCase()}`

/** The settings of this installation; throws an error that names every entry that can't be used. */
export function readInstallationSettings(
  file: unknown,
  environment: Readonly<Record<string, string | undefined>>,
): InstallationSettings {
  const faults: string[] = []
  const settings: Record<string, unknown> = {}
  const given = isRecord(file) ? file : {}
  if (!isRecord(file)) faults.push('the file must hold one JSON object')
  for (const name of Object.keys(given)) {
    if (!Object.hasOwn(table, name)) faults.push(`"${name}" is no setting`)
  }
  for (const name of names) {
    const standard = table[name][0]
    const variable = environmentNameOf(name)
    const value = environment[variable] === undefined ? given[name] : fromText(environment[variable], standard)
    if (value === undefined && environment[variable] === undefined) settings[name] = standard
    else if (typeof value === typeof standard) settings[name] = value
    else {
      const source = environment[variable] === undefined ? `"${name}"` : variable
      faults.push(`${source} must be a ${typeof standard}`)
    }
  }
  if (faults.length > 0) throw new Error(`Settings can't be used: ${faults.join('; ')}`)
  return settings as InstallationSettings
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** An environment variable's text as the kind of value that the setting has, or nothing if it isn't one. */
function fromText(text: string, standard: string | number | boolean): string | number | boolean | undefined {
  if (typeof standard === 'string') return text
  if (typeof standard === 'boolean') return text === 'true' ? true : text === 'false' ? false : undefined
  return text.trim() !== '' && Number.isFinite(Number(text)) ? Number(text) : undefined
}

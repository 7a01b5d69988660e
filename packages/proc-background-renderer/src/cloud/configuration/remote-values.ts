import { FIREBASE_DEV, TEST_RUNNER } from '@orvelle/lib-ipc/process/build-environment.ts'
import { fetchAndActivate, getAll, getRemoteConfig, getValue, type Value } from 'firebase/remote-config'
import { firebaseApp, functionsOrigin } from '../firebase-app.ts'
import { remoteConfigDefaults } from './remote-config-defaults.ts'

/** The client has no setting for another address, so requests to these are redirected on their way out. */
const hosts = ['firebaseinstallations.googleapis.com', 'firebaseremoteconfig.googleapis.com']

if (functionsOrigin) {
  const fetchAnything = globalThis.fetch
  globalThis.fetch = (input, init) => {
    const address = typeof input === 'string' ? URL.parse(input) : undefined
    if (!address || !hosts.includes(address.host)) return fetchAnything(input, init)
    return fetchAnything(`${functionsOrigin}${address.pathname}${address.search}`, init)
  }
}

const config = getRemoteConfig(firebaseApp)
config.settings.minimumFetchIntervalMillis = FIREBASE_DEV || TEST_RUNNER ? 60_000 : 3_600_000
config.defaultConfig = remoteConfigDefaults

/** Returns whether there were new values. */
export const fetchValues = (): Promise<boolean> => fetchAndActivate(config)
export const valueOf = (key: string): Value => getValue(config, key)
export const allValues = (): Record<string, Value> => getAll(config)

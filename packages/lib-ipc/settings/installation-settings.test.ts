import { expect, test } from 'vitest'
import { readInstallationSettings } from './installation-settings.ts'

test('the environment overrides the file, and the file overrides the default', () => {
  const standard = readInstallationSettings({}, {}).cloudPort
  expect(readInstallationSettings({ cloudPort: standard + 1 }, {}).cloudPort).toBe(standard + 1)
  expect(readInstallationSettings({ cloudPort: standard + 1 }, { ORVELLE_CLOUD_PORT: '7' }).cloudPort).toBe(7)
})

test.each([
  [{ cloudPrt: 1 }, {}, '"cloudPrt" is no setting'],
  [{ constructor: 1 }, {}, '"constructor" is no setting'],
  [{ cloudPort: '1' }, {}, '"cloudPort" must be a number'],
  [{}, { ORVELLE_CLOUD_PORT: 'x' }, 'ORVELLE_CLOUD_PORT must be a number'],
  [{ firebaseEmulatorPorts: { auth: 1 } }, {}, '"firebaseEmulatorPorts" must be a record of auth, firestore'],
  [{}, { ORVELLE_FIREBASE_PROJECT: '{' }, 'ORVELLE_FIREBASE_PROJECT must be a record of apiKey'],
  [[], {}, 'the file must hold one JSON object'],
])('%j with %j throws an error that names the setting', (file, environment, fault) => {
  expect(() => readInstallationSettings(file, environment)).toThrow(fault)
})

test.each([
  [{}, 'http://127.0.0.1:21080/help', 'join.orvelle.example'],
  [{ serverUrl: 'https://team.example:8443' }, 'https://team.example:8443/help', 'team.example:8443'],
  [{ serverUrl: 'https://team.example', joinHost: 'join.example' }, 'https://team.example/help', 'join.example'],
  [{ cloudPort: 0 }, '', 'join.orvelle.example'],
  [{ knowledgeBaseUrl: 'https://docs.example' }, 'https://docs.example', 'join.orvelle.example'],
])('with %j the help is at "%s" and invites lead to %s', (file, help, joinHost) => {
  expect(readInstallationSettings(file, {})).toMatchObject({ knowledgeBaseUrl: help, joinHost })
})

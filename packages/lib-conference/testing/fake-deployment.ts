import type { ConferenceOpenParams } from '@orvelle/lib-ipc/contracts/types/conference.ts'
import { provideInstallation } from '@orvelle/lib-ipc/settings/installation.ts'
import { vi } from 'vitest'

export const openParams = {
  appId: 'orvelle',
  confId: 'kitchen',
  videoServerURL: 'https://calls.example',
  dataChannelProtocol: 'websocket',
  configJsUrl: 'https://calls.example/config.js',
  websocketUrl: 'wss://calls.example/xmpp',
} as ConferenceOpenParams

/** Serves the configuration script that a conference reads first. */
export function fakeDeployment(beforeAnswer = async () => {}): void {
  vi.stubGlobal('window', {})
  vi.stubGlobal('fetch', async () => {
    await beforeAnswer()
    return new Response("var config = { hiddenDomain: 'recorder' }")
  })
  provideInstallation({ on: vi.fn() }, { settings: { stunServers: '' } } as never)
}

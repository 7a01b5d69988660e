// @vitest-environment jsdom
import { createPinia, setActivePinia } from 'pinia'
import { expect, test, vi } from 'vitest'
import { analytics } from './clients.ts'
import { serveMainMenu } from './serve.ts'
import { useLinks } from './stores/links.ts'

vi.mock('./clients.ts', () => import('./testing/fake-clients.ts'))
vi.mock('@orvelle/lib-ipc/rpc/own-transport.ts', () => ({ ownTransport: () => ({ listen() {} }) }))
vi.mock('@orvelle/lib-ipc/settings/installation.ts', () => ({ installation: () => ({ settings: {} }) }))

test('analytics learn that a link was handled, without the token in it', async () => {
  setActivePinia(createPinia())
  serveMainMenu()
  await useLinks().handleAppURL({ url: 'orvelle://auth/secret' })
  expect(analytics().uiAction).toHaveBeenCalledWith('settings/handleAppURL', { url: 'orvelle://auth' })
})

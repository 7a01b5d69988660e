// @vitest-environment jsdom
import { createPinia, setActivePinia } from 'pinia'
import { expect, test, vi } from 'vitest'
import { auth, updater } from '../clients.ts'
import { useNavigation } from './navigation.ts'
import { useSignIn } from './sign-in.ts'

vi.mock('../clients.ts', () => import('../testing/fake-clients.ts'))
vi.mock('@orvelle/lib-ipc/settings/installation.ts', () => ({ installation: () => ({ osInfo: { version: '10.0' } }) }))

test('"Cancel" leads back to the sign-in at once, however slow the network', async () => {
  setActivePinia(createPinia())
  vi.mocked(auth().signInWithExternalAuthProvider).mockRejectedValue(new Error('Canceled sign in'))
  vi.mocked(updater.needsUpdate).mockReturnValue(new Promise(() => {}))
  const login = { name: 'openid', loginURL: 'https://login.example', prefillEmail: '' }
  await useSignIn().signInWithCustomLogin(login)
  expect(useNavigation().currentView).toBe('Login')
})

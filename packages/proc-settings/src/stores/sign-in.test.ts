// @vitest-environment jsdom
import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, test, vi } from 'vitest'
import { auth, frontend, updater } from '../clients.ts'
import { useNavigation } from './navigation.ts'
import { useSignIn } from './sign-in.ts'

vi.mock('../clients.ts', () => import('../testing/fake-clients.ts'))
vi.mock('@orvelle/lib-ipc/settings/installation.ts', () => ({ installation: () => ({ osInfo: { version: '10.0' } }) }))

beforeEach(() => setActivePinia(createPinia()))
const login = { name: 'openid', loginURL: 'https://login.example', prefillEmail: '' }

test('"Cancel" leads back to the sign-in at once, however slow the network', async () => {
  vi.mocked(auth().signInWithExternalAuthProvider).mockRejectedValue(new Error('Canceled sign in'))
  vi.mocked(updater.needsUpdate).mockReturnValue(new Promise(() => {}))
  await useSignIn().signInWithCustomLogin(login)
  expect(useNavigation().currentView).toBe('Login')
})

test('a sign-in by browser closes the one by e-mail', async () => {
  vi.mocked(auth().signInWithExternalAuthProvider).mockResolvedValue({ uid: 'ann' } as UserProfile)
  await useSignIn().signInWithCustomLogin(login)
  expect(frontend().closeDialogs).toHaveBeenCalledOnce()
})

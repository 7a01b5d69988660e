// @vitest-environment jsdom
import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { cloud } from '../clients.ts'
import { ann } from '../testing/records.ts'
import { signInAnn } from '../testing/signed-in.ts'
import { useAccount } from './account.ts'

vi.mock('../clients.ts', () => import('../testing/fake-clients.ts'))
beforeEach(signInAnn)

test('a change leaves alone what the user has changed on another device since this start', async () => {
  let stored: UserProfile = { ...ann, name: 'Ann Lee' }
  vi.mocked(cloud().saveUserDataInFirestore).mockImplementation(
    async (fields) => void (stored = { ...stored, ...fields }),
  )
  await useAccount().updateUserProfile({ profile: { theme: 'dark' }, store: true })
  expect(stored).toEqual({ ...ann, name: 'Ann Lee', theme: 'dark' })
})

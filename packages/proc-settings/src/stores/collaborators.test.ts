// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { cloud, showErrorBox } from '../clients.ts'
import { signInAnn } from '../testing/signed-in.ts'
import { useCollaborators } from './collaborators.ts'

vi.mock('../clients.ts', () => import('../testing/fake-clients.ts'))
vi.mock('@orvelle/lib-ipc/logging/report-error.ts', () => ({ reportError() {} }))
beforeEach(signInAnn)

test('of several invitations, those that failed are named', async () => {
  vi.mocked(cloud().inviteUserWithEmail).mockImplementation(async (_user, email) => {
    if (email !== 'bob@example.com') throw new Error('Too many invitations')
  })
  const emails = ['bob@example.com', 'carol@example.com', 'dave@example.com']
  const failed = await useCollaborators().inviteUsersWithEmail({ emails, inviteSource: 'onboarding' })
  expect(failed).toEqual(['carol@example.com', 'dave@example.com'])
  expect(showErrorBox).toHaveBeenCalledExactlyOnceWith('Could not invite user', 'Too many invitations')
})

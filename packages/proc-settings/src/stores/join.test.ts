// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { frontend, sessionApi, showErrorBox } from '../clients.ts'
import { makeRoom } from '../testing/records.ts'
import { signInAnn } from '../testing/signed-in.ts'
import { useAccount } from './account.ts'
import { useJoin } from './join.ts'
import { useNavigation } from './navigation.ts'
import { usePermissions } from './permissions.ts'
import { usePreferences } from './preferences.ts'
import { useSession } from './session.ts'

vi.mock('../clients.ts', () => import('../testing/fake-clients.ts'))
beforeEach(signInAnn)

const request = { orvelle: makeRoom('kitchen'), sessionStartedBy: 'orvelle-list-click' } as const

function answer(isSessionInProgress: boolean, activeOrvelleId: string | null) {
  vi.mocked(frontend().isSessionInProgress).mockResolvedValue(isSessionInProgress)
  vi.mocked(sessionApi().getActiveOrvelleId).mockResolvedValue(activeOrvelleId)
}

test.each([
  ['is still connecting', true, null, 'kitchen'],
  ['was refused for another session', true, 'hall', 'hall'],
  ['was refused', false, null, null],
])('the active room after a start that %s', async (_, isInProgress, id, expected) => {
  answer(isInProgress, id)
  await Promise.all([useJoin().joinOrvelle(request), useJoin().joinOrvelle(request)])
  expect(frontend().startOrvelleSession).toHaveBeenCalledOnce()
  expect(useSession().activeOrvelle).toBe(expected)
})

test.each([
  [true, 'hall', 'hall'],
  [true, null, 'kitchen'],
  [false, null, null],
])('with a session in progress (%s) in %s, the active room becomes %s', async (isInProgress, id, expected) => {
  answer(isInProgress, id)
  useSession().activeOrvelle = 'kitchen'
  await useSession().refreshActiveOrvelle()
  expect(useSession().activeOrvelle).toBe(expected)
})

test('a switch is asked about first; its failure is shown and leaves the way free', async () => {
  vi.mocked(sessionApi().switchSession).mockRejectedValue(new Error('No session in progress'))
  useSession().activeOrvelle = 'hall'
  useJoin().maybeJoinOrvelle(request)
  expect(useSession().joinInProgress).toBe(false)
  useJoin().answerSwitchOrvellePrompt(true)
  await vi.waitUntil(() => !useSession().joinInProgress)
  expect(showErrorBox).toHaveBeenCalledWith('Cannot start Orvelle session', 'No session in progress')
  expect(useSession().activeOrvelle).toBeNull()
})

test('an unverified address or a missing permission starts nothing', async () => {
  useAccount().isEmailVerified = false
  await useJoin().joinOrvelle(request)
  expect(useNavigation().currentView).toBe('EmailNotVerified')

  useAccount().isEmailVerified = true
  vi.mocked(usePermissions().gotoPermissionsViewIfNecessary).mockReturnValue(true)
  await useJoin().joinOrvelle(request)
  expect(usePreferences().localAppSettings.activePermissionsCheck).toEqual(request)
  expect(frontend().startOrvelleSession).not.toHaveBeenCalled()
})

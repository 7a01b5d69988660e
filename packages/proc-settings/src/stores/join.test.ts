// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { cloud, frontend, sessionApi, showErrorBox } from '../clients.ts'
import { makeFriend, makeRoom } from '../testing/records.ts'
import { signInAnn } from '../testing/signed-in.ts'
import { useAccount } from './account.ts'
import { useCalls } from './calls.ts'
import { useJoin } from './join.ts'
import { useNavigation } from './navigation.ts'
import { usePermissions } from './permissions.ts'
import { usePreferences } from './preferences.ts'
import { useSession } from './session.ts'

vi.mock('../clients.ts', () => import('../testing/fake-clients.ts'))
beforeEach(signInAnn)

const request = { orvelle: makeRoom('kitchen'), sessionStartedBy: 'orvelle-list-click' } as const

const nowIn = (id: string | null) => vi.mocked(sessionApi().getActiveOrvelleId).mockResolvedValue(id)

test('the active room is the one that the background process names, whatever was asked for', async () => {
  vi.mocked(frontend().startOrvelleSession).mockImplementation(async () => void nowIn('hall'))
  await Promise.all([useJoin().joinOrvelle(request), useJoin().joinOrvelle(request)])
  expect(frontend().startOrvelleSession).toHaveBeenCalledOnce()
  expect(useSession().activeOrvelle).toBe('hall')
})

test.each([
  ['no session', 'hall', null, 'joins'],
  ['a session in another room', null, 'hall', 'asks'],
  ['a session in that room', null, 'kitchen', 'returns'],
])('with %s, a click on a room (shown as active: %s) goes by the truth: it %s', async (_, copy, active, reaction) => {
  useSession().activeOrvelle = copy
  nowIn(active)
  await useJoin().maybeJoinOrvelle(request)
  expect({
    joins: vi.mocked(frontend().startOrvelleSession).mock.calls.length,
    asks: Number(useJoin().pendingOrvelleSwitch !== null),
    returns: vi.mocked(frontend().goBackToActiveSession).mock.calls.length,
  }).toEqual({ joins: 0, asks: 0, returns: 0, [reaction]: 1 })
})

test('a join that fails is shown and leaves the way free', async () => {
  vi.mocked(frontend().startOrvelleSession).mockRejectedValue(new Error('No window'))
  await useJoin().joinOrvelle(request)
  expect(showErrorBox).toHaveBeenCalledWith('Cannot start Orvelle session', 'No window')
  expect(useSession().joinInProgress).toBe(false)
})

test('"Get Help" in the sound check ends the join, and closing the check does not', async () => {
  usePreferences().localAppSettings.hasCompletedAvCheck = false
  for (const [isClosedByUser, starts] of [
    [false, 0],
    [true, 1],
  ] as const) {
    vi.mocked(frontend().openOnboardingDialog).mockResolvedValue(isClosedByUser)
    await useJoin().joinOrvelle(request)
    expect(frontend().startOrvelleSession).toHaveBeenCalledTimes(starts)
  }
})

test('nobody waits in a room for a sound check', async () => {
  usePreferences().localAppSettings.hasCompletedAvCheck = false
  const check = Promise.withResolvers<boolean>()
  vi.mocked(frontend().openOnboardingDialog).mockReturnValue(check.promise)
  vi.mocked(frontend().closeDialog).mockImplementation(async () => check.resolve(false))
  const call = useCalls().callUser(makeFriend('bob'))
  await vi.waitFor(() => expect(frontend().openOnboardingDialog).toHaveBeenCalled())
  expect(cloud().callUser).not.toHaveBeenCalled()

  // The user accepts another call meanwhile.
  await useJoin().joinOrvelleNext({ ...request, sessionStartedBy: 'user-call' })
  expect(frontend().startOrvelleSession).toHaveBeenCalledOnce()
  await call
  expect(cloud().callUser).not.toHaveBeenCalled()
})

test('who signs out during the sound check calls nobody', async () => {
  usePreferences().localAppSettings.hasCompletedAvCheck = false
  vi.mocked(frontend().openOnboardingDialog).mockImplementation(async () => {
    useAccount().userProfile = null
    return true
  })
  await useCalls().callUser(makeFriend('bob'))
  expect(cloud().callUser).not.toHaveBeenCalled()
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

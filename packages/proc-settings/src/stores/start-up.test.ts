// @vitest-environment jsdom
import { EventEmitter } from 'node:events'
import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { auth, cloud, collection, desktop, frontend, ownWindow, sessionApi, showErrorBox, updater } from '../clients.ts'
import { ann, makeRoom } from '../testing/records.ts'
import { useAccount } from './account.ts'
import { useFirstRun } from './first-run.ts'
import { useNavigation } from './navigation.ts'
import { usePermissions } from './permissions.ts'
import { usePreferences } from './preferences.ts'
import { useRooms } from './rooms.ts'
import { useStartUp } from './start-up.ts'
import { useUpdates } from './updates.ts'
import { useWelcome } from './welcome.ts'

vi.mock('../clients.ts', () => import('../testing/fake-clients.ts'))
vi.mock('@orvelle/lib-ipc/settings/installation.ts', () => ({
  installation: () => ({ osInfo: { version: '10.0' }, settings: { joinHost: 'join.example' } }),
}))

const channels = new EventEmitter()
const authEvents = new EventEmitter()
const sendRooms = (...rooms: unknown[]) => channels.emit('orvelle-collection-for-settings', {}, rooms)

beforeEach(() => {
  vi.useFakeTimers()
  vi.resetAllMocks()
  setActivePinia(createPinia())
  vi.stubGlobal('ipcRenderer', channels)
  vi.mocked(auth().on).mockImplementation(authEvents.on.bind(authEvents) as never)
  vi.mocked(auth().off).mockImplementation(authEvents.off.bind(authEvents) as never)
  vi.mocked(desktop.probeNetwork).mockResolvedValue(true)
  vi.mocked(updater.needsUpdate).mockResolvedValue({ needsUpdate: false, updateAllowed: true })
  vi.mocked(collection().subscribeToFirebase).mockImplementation(async () => void sendRooms())
  vi.spyOn(usePermissions(), 'updatePermissions').mockResolvedValue()
  vi.spyOn(usePermissions(), 'gotoPermissionsViewIfNecessary').mockReturnValue(false)
})
afterEach(() => void vi.useRealTimers())

const stopped = { orvelle: makeRoom('hall'), sessionStartedBy: 'orvelle-list-click' } as const
const view = () => useNavigation().currentView

async function start(changes: Partial<UserProfile> = {}) {
  await useStartUp().start({ ...ann, emailVerified: true, showTour: false, ...changes })
  await vi.advanceTimersByTimeAsync(0)
}

test.each([
  [150, 150],
  [250, 2000],
  [2500, 2500],
])('a first start that takes %i ms leaves the splash after %i ms', async (takesMs, endsMs) => {
  vi.mocked(auth().detectLoggedInUser).mockReturnValue(new Promise((resolve) => setTimeout(resolve, takesMs, null)))
  void useStartUp().start()
  await vi.advanceTimersByTimeAsync(endsMs - 1)
  expect(view()).toBe('Splash')
  await vi.advanceTimersByTimeAsync(1)
  expect(view()).toBe('Login')
})

test('a start that gets no answer soon shows the splash', async () => {
  vi.mocked(auth().detectLoggedInUser).mockReturnValue(new Promise(() => {}))
  void useStartUp().start()
  await vi.advanceTimersByTimeAsync(2000)
  expect(ownWindow.fadeIn).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(2000)
  expect(ownWindow.fadeIn).toHaveBeenCalledOnce()
})

test('after a required update has been taken back, the start goes on, and so does a running application', async () => {
  vi.mocked(auth().detectLoggedInUser).mockResolvedValue({ ...ann, emailVerified: true })
  for (const holdUp of [useStartUp().start, useUpdates().didForcedUpdateOccur]) {
    vi.mocked(updater.needsUpdate).mockResolvedValueOnce({ needsUpdate: true, updateAllowed: true })
    await holdUp()
    expect(view()).toBe('ForceUpdate')
    expect(await useStartUp().goOnUnlessForced()).toBe(true)
    await expect.poll(view).toBe('OrvelleList')
  }
  expect(collection().subscribeToFirebase).toHaveBeenCalledOnce()
})

test.each([
  ['a session that it joins', { joinLastOrvelleOnLaunch: true }, 'hall', 'OrvelleList', 0],
  ['a join that missing permissions stopped', { activePermissionsCheck: stopped }, null, 'PermissionsContinue', 1],
])('a start with %s leads to the right view and window', async (_name, settings, active, expected, showings) => {
  usePreferences().updateLocalAppSettings(settings)
  usePreferences().localAppSettings.hasCompletedAvCheck = true
  vi.mocked(collection().realOrvelles).mockResolvedValue([stopped.orvelle])
  vi.mocked(sessionApi().getActiveOrvelleId).mockResolvedValue(active)
  await start()
  await vi.advanceTimersByTimeAsync(2000)
  expect(view()).toBe(expected)
  expect(ownWindow.fadeIn).toHaveBeenCalledTimes(showings)
})

test('two sign-ins at once neither pass the verification nor double a subscription', async () => {
  await Promise.all([start({ emailVerified: false }), start({ emailVerified: false })])
  expect(view()).toBe('EmailNotVerified')
  for (const source of [channels, authEvents]) {
    expect(source.eventNames().map((name) => source.listenerCount(name))).toEqual([1, 1])
  }

  authEvents.emit(`email-verified:${ann.uid}`)
  authEvents.emit(`email-verified:${ann.uid}`)
  await vi.advanceTimersByTimeAsync(0)
  expect(view()).toBe('OrvelleList')
  expect(cloud().saveUserDataInFirestore).toHaveBeenCalledOnce()
})

test('a start that fails after the sign-in says so and still leads to the room list', async () => {
  vi.mocked(collection().subscribeToFirebase).mockRejectedValue(new Error('offline'))
  await expect(start()).rejects.toThrow('offline')
  await expect.poll(view).toBe('OrvelleList')
  expect(showErrorBox).toHaveBeenCalled()
  expect(useAccount().startupInProgress).toBe(false)
})

test.each([
  ['permission_check', false],
  ['welcome', true],
])('a failure in the stage %s leaves the room list on the screen', async (stage, showTour) => {
  vi.mocked(usePermissions().updatePermissions).mockRejectedValue(new Error('restarting'))
  let isShown = false
  vi.mocked(ownWindow.fadeIn).mockImplementation(async () => void (isShown = true))
  vi.mocked(ownWindow.fadeOut).mockImplementation(async () => void (isShown = false))
  await start({ showTour })
  expect([useFirstRun().stage, view(), isShown]).toEqual([stage, 'OrvelleList', true])
})

test('"join-invited" without a room creates the first one, and leaves the screen to the dialog', async () => {
  vi.mocked(frontend().openOnboardingDialog).mockReturnValue(new Promise(() => {}))
  vi.mocked(collection().realOrvelles).mockResolvedValue([])
  vi.mocked(cloud().createOrvelle).mockResolvedValue(makeRoom('first'))
  vi.mocked(cloud().generateOrvelleInvite).mockResolvedValue('invite')
  await start({ showTour: true, name: ' James Lee' })
  await useWelcome().handleInitialOnboardingDecision('join-invited')
  await vi.advanceTimersByTimeAsync(0)
  expect(cloud().createOrvelle).toHaveBeenCalledOnce()
  expect(vi.mocked(cloud().createOrvelle).mock.lastCall?.[1]).toBe("James' first Orvelle")
  expect(useFirstRun().stage).toBe('done')
  expect(ownWindow.fadeIn).not.toHaveBeenCalled()
})

test('the first run goes on when the welcome or its join sheet is closed, and the Main Menu comes back', async () => {
  await start({ showTour: true })
  expect(useFirstRun().stage).toBe('done')
  expect(ownWindow.fadeIn).toHaveBeenCalledAfter(vi.mocked(ownWindow.fadeOut))

  useFirstRun().reset()
  vi.mocked(frontend().openOnboardingDialog).mockImplementation(async () => {
    await useWelcome().handleInitialOnboardingDecision('have-join-link')
    return true
  })
  await start({ showTour: true })
  expect(useFirstRun().stage).toBe('welcome')
  useWelcome().onJoinSheetClosed()
  await vi.advanceTimersByTimeAsync(0)
  expect(useFirstRun().stage).toBe('done')
})

test('the first room list restores the times of use, and later ones save them', async () => {
  const { localAppSettings } = usePreferences()
  localAppSettings.mostRecentOrvelles = { hall: 'then' }
  vi.mocked(collection().getMostRecentlyUsedOrvelle).mockResolvedValue({ hall: 'now' })
  await start()
  expect(collection().setMostRecentlyUsedOrvelles).toHaveBeenCalledWith({ hall: 'then' })
  sendRooms(makeRoom('hall'))
  expect(useRooms().listedOrvelles).toHaveLength(1)
  await expect.poll(() => localAppSettings.mostRecentOrvelles).toEqual({ hall: 'now' })
})

test('a remote log-out signs out and drops every listener, even when steps of it fail', async () => {
  await start({ emailVerified: false })
  vi.mocked(collection().clear).mockRejectedValue(new Error('gone'))
  vi.mocked(frontend().closeDialogs).mockRejectedValue(new Error('gone'))
  authEvents.emit(`user-management:${ann.uid}`, { action: 'log-out' })
  await expect.poll(view).toBe('Login')
  expect(auth().signOut).toHaveBeenCalled()
  expect([useAccount().userProfile, useFirstRun().stage]).toEqual([null, 'sign_in'])
  expect([...channels.eventNames(), ...authEvents.eventNames()]).toEqual([])
})

// @vitest-environment jsdom
import { DelegatingEventEmitter } from '@orvelle/lib-base/emitter.ts'
import { Scope } from '@orvelle/lib-base/scope.ts'
import type { LocalAppSettings } from '@orvelle/lib-ipc/contracts/types/preferences.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ann, kitchen } from '../testing/people.ts'
import { ComeBack } from './come-back.ts'
import { Session } from './session.ts'

const desktop = { showMessageBox: vi.fn() }
const mainMenu = { getUserProfile: vi.fn(), getLocalAppSettings: vi.fn(), showReturnTo: vi.fn() }
const tryToReturn = vi.fn()
const shares = { remoteControlEnabled: true }
const cloud = { renewConnections: vi.fn() }
let power: DelegatingEventEmitter<{ resume: [] }>
let wait: Scope
let comeBack: ComeBack

beforeEach(() => {
  vi.useFakeTimers()
  vi.resetAllMocks()
  desktop.showMessageBox.mockReturnValue(new Promise(() => {}))
  mainMenu.getUserProfile.mockResolvedValue(ann)
  mainMenu.getLocalAppSettings.mockResolvedValue({ allowRemoteControlOnLaunch: true })
  mainMenu.showReturnTo.mockResolvedValue(undefined)
  vi.stubGlobal(
    'fetch',
    vi.fn(async () => ({ ok: false })),
  )
  power = new DelegatingEventEmitter()
  comeBack = new ComeBack({
    cloud,
    desktop,
    power,
    shares,
    mainMenu: { page: mainMenu },
    sessionWindows: {
      expectReturnTo: () => (wait = new Scope()),
      tryToReturn,
      leaveActiveSession: async () => wait.end(),
      untilClosed: async () => {},
    },
  })
})
afterEach(() => void vi.useRealTimers())

const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000)
const openSession = (hasJoined = true) =>
  Object.assign(new Session(ann, kitchen, {} as LocalAppSettings, 'laptop'), {
    hasJoined,
    configAddress: 'http://conference.test/config.js',
  })
const lose = (session = openSession(), wasRemoved = false) => void comeBack.afterLossOf(session, wasRemoved)
const reachServer = () => vi.mocked(fetch).mockResolvedValue({ ok: true } as Response)

test('a lost call comes back muted when its server answers, unless it keeps getting lost', async () => {
  lose()
  await pass(120)
  expect(tryToReturn).not.toHaveBeenCalled()
  reachServer()
  await pass(2)
  expect(tryToReturn.mock.calls).toMatchObject([
    [{ orvelle: kitchen, userProfile: { onJoin: { muteMicOnJoin: true } } }],
  ])
  expect(mainMenu.showReturnTo.mock.lastCall).toEqual([kitchen.id])
  expect(cloud.renewConnections).toHaveBeenCalledBefore(tryToReturn)
  wait.end()
  expect(mainMenu.showReturnTo.mock.lastCall).toEqual([null])
  for (let loss = 0; loss < 5; loss++) {
    lose()
    await pass(5)
  }
  expect(tryToReturn).toHaveBeenCalledTimes(3)
  expect(desktop.showMessageBox.mock.lastCall![0].buttons).toEqual(['Ok'])
  await pass(60)
  lose()
  await pass(5)
  expect(tryToReturn).toHaveBeenCalledTimes(4)
})

test('a call comes back with the present settings and with what was decided for it', async () => {
  const session = openSession()
  session.kept = { settings: { sharingNotificationPreference: 'not-this-session' }, isChatOpen: true }
  shares.remoteControlEnabled = false
  lose(session)
  mainMenu.getLocalAppSettings.mockResolvedValue({ allowRemoteControlOnLaunch: true, useBackgroundBlurring: true })
  reachServer()
  await pass(2)
  expect(tryToReturn.mock.lastCall![0]).toMatchObject({
    opensChat: true,
    localAppSettings: {
      useBackgroundBlurring: true,
      allowRemoteControlOnLaunch: false,
      sharingNotificationPreference: 'not-this-session',
      windowSharingSelectionOnLaunch: false,
    },
  })
})

test('a failed return is tried again until five minutes have passed since the loss, and then the reason is told', async () => {
  tryToReturn.mockImplementation(async () => lose(Object.assign(openSession(false), { refusal: 'It is full' })))
  reachServer()
  lose()
  await pass(290)
  const tries = tryToReturn.mock.calls.length
  expect(tries).toBeGreaterThan(10)
  expect(desktop.showMessageBox).toHaveBeenCalledOnce()
  await pass(600)
  expect(tryToReturn.mock.calls.length).toBeLessThan(tries + 3)
  expect(desktop.showMessageBox).toHaveBeenCalledTimes(2)
  expect(desktop.showMessageBox.mock.lastCall![0].message).toBe('It is full')
})

test('a return that the cloud refuses is not tried again', async () => {
  reachServer()
  lose()
  await pass(2)
  lose(Object.assign(openSession(false), { failure: 'refused', refusal: 'The room has gone' }))
  await pass(60)
  expect([tryToReturn.mock.calls.length, wait.hasEnded]).toEqual([1, true])
  expect(desktop.showMessageBox.mock.lastCall![0].message).toBe('The room has gone')
})

test('a join that fails long after a lost call came back is told of at once', async () => {
  reachServer()
  lose()
  await pass(400)
  lose(openSession(false))
  await pass(0)
  expect(desktop.showMessageBox).toHaveBeenCalledTimes(2)
})

const sleep = (seconds: number) => {
  vi.setSystemTime(Date.now() + seconds * 1000)
  power.emit('resume')
}
const sleepOverNight = () => sleep(8 * 3600)

test.each<[string, number, () => unknown]>([
  ['wants to stay out', 1, () => (desktop.showMessageBox.mockResolvedValue({ response: 1 }), lose())],
  ['has entered another room', 1, () => (lose(), wait.end())],
  ['was removed', 1, () => lose(openSession(), true)],
  ['has never been in it', 1, () => lose(openSession(false))],
  ['has closed the lid in the call', 1, () => [openSession()].forEach((session) => (sleepOverNight(), lose(session)))],
  ['has closed the lid afterwards', 2, () => (lose(), sleepOverNight())],
])('a lost call does not come back when the user %s', async (_name, boxes, loseCall) => {
  loseCall()
  await pass(1)
  reachServer()
  await pass(600)
  expect(desktop.showMessageBox).toHaveBeenCalledTimes(boxes)
  expect(tryToReturn).not.toHaveBeenCalled()
})

test('a call goes on after any number of changes of network, but not if it keeps getting lost or the machine has just woken', async () => {
  const goesOn = async () => (await comeBack.prepareContinuation(openSession())) !== undefined
  for (let change = 0; change < 10; change++) {
    comeBack.forgetReturns()
    expect(await goesOn()).toBe(true)
  }
  expect([await goesOn(), await goesOn(), await goesOn()]).toEqual([true, true, false])
  await pass(61)
  power.emit('resume')
  await pass(5)
  expect(await goesOn()).toBe(false)
})

test.each<[string, () => unknown]>([
  ['a clock that is set', () => vi.setSystemTime(Date.now() + 2 * 3600_000)],
  ['a sleep that the call has survived', async () => (sleep(65), await pass(3600))],
  ['short sleeps', () => [sleep(35), sleep(35)]],
])('%s is no reason to give up a lost call', async (_what, act) => {
  const session = openSession()
  await act()
  reachServer()
  lose(session)
  await pass(2)
  expect(tryToReturn).toHaveBeenCalledOnce()
})

// @vitest-environment jsdom
import type { LocalAppSettings } from '@orvelle/lib-ipc/contracts/types/preferences.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ann, kitchen } from '../testing/people.ts'
import { ComeBack } from './come-back.ts'
import { Session } from './session.ts'

const showMessageBox = vi.fn()
const startOrvelleSession = vi.fn()
let activeRoom: string | null
let signedInUid: string | undefined
let comeBack: ComeBack

beforeEach(() => {
  vi.useFakeTimers()
  vi.resetAllMocks()
  activeRoom = null
  signedInUid = ann.uid
  showMessageBox.mockReturnValue(new Promise(() => {}))
  vi.stubGlobal(
    'fetch',
    vi.fn(async () => ({ ok: false })),
  )
  comeBack = new ComeBack({
    desktop: { showMessageBox },
    sessionWindows: {
      getActiveOrvelleId: () => activeRoom,
      leaveActiveSession: async () => {},
      startOrvelleSession,
      untilClosing: async () => {},
    },
    signedInUid: () => signedInUid,
  })
})
afterEach(() => void vi.useRealTimers())

const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000)
const openSession = () =>
  Object.assign(new Session(ann, kitchen, {} as LocalAppSettings, 'laptop'), {
    hasJoined: true,
    configAddress: 'http://conference.test/config.js',
  })
const lose = (session = openSession(), wasRemoved = false) => void comeBack.afterLossOf(session, wasRemoved)
const reachServer = () => vi.mocked(fetch).mockResolvedValue({ ok: true } as Response)

test('a lost call comes back muted when its server answers, unless it keeps getting lost', async () => {
  lose()
  await pass(120)
  expect(startOrvelleSession).not.toHaveBeenCalled()
  reachServer()
  await pass(2)
  expect(startOrvelleSession.mock.calls).toMatchObject([
    [{ orvelle: kitchen, userProfile: { onJoin: { muteMicOnJoin: true } } }],
  ])
  for (let loss = 0; loss < 5; loss++) {
    lose()
    await pass(5)
  }
  expect(startOrvelleSession).toHaveBeenCalledTimes(3)
  expect(showMessageBox.mock.lastCall![0].buttons).toEqual(['Ok'])
  await pass(60)
  lose()
  await pass(5)
  expect(startOrvelleSession).toHaveBeenCalledTimes(4)
})

test.each<[string, () => void]>([
  ['wants to stay out', () => (showMessageBox.mockResolvedValue({ response: 1 }), lose())],
  ['has entered another room', () => (lose(), (activeRoom = 'hall'))],
  ['has signed out', () => (lose(), (signedInUid = undefined))],
  ['was removed', () => lose(openSession(), true)],
  [
    'has closed the lid over night',
    () => {
      const session = openSession()
      vi.setSystemTime(Date.now() + 8 * 3600_000)
      lose(session)
    },
  ],
])('a lost call does not come back when the user %s', async (_name, loseCall) => {
  loseCall()
  await pass(1)
  reachServer()
  await pass(600)
  expect(showMessageBox).toHaveBeenCalledOnce()
  expect(startOrvelleSession).not.toHaveBeenCalled()
})

// @vitest-environment jsdom
import { NoSessionError } from '@orvelle/lib-ipc/helpers/join-error.ts'
import { reportMessage } from '@orvelle/lib-ipc/logging/error-report-client.ts'
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import {
  chatHub,
  desktop,
  frontend,
  localUser,
  mainMenu,
  metrics,
  remoteConfig,
  session,
  voice,
} from '../testing/fakes.ts'
import { useCall } from './call.ts'
import { useMembers } from './members.ts'

vi.mock('@orvelle/lib-ipc/logging/error-report-client.ts')

beforeEach(() => {
  vi.mocked(reportMessage).mockClear()
  session.getRemoteSharedWindows.mockResolvedValue([])
})

function connect(localAppSettings = {}, onJoin = {}, sessionStartedBy = 'orvelle-list-click') {
  const call = useCall()
  const request = { orvelle: { id: 'kitchen' }, localUser: { uid: 'me', onJoin }, localAppSettings, sessionStartedBy }
  return call.connectToOrvelle(request as Parameters<typeof call.connectToOrvelle>[0])
}

function useFakeTimers() {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
}

const appear = () => useMembers().onSessionUsersChanged({ localUser, remoteUsers: [] })
const joinMetric = (outcome: object) => ['JoiningOrvelleSession', { uid: 'me', orvelle_id: 'kitchen', ...outcome }]

test('the chat learns of the session before it starts, and a silent window count delays it by 800 ms', async () => {
  useFakeTimers()
  session.getLocalWindowCount.mockReturnValue(new Promise(() => {}))
  void connect({}, { shareAllWindowsOnJoin: true })
  await vi.advanceTimersByTimeAsync(799)
  expect(session.startNewSession).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  expect(chatHub.send).toHaveBeenCalledWith('session-started', 'kitchen')
  expect(chatHub.send).toHaveBeenCalledBefore(session.startNewSession)
  expect(metrics.sendMetric.mock.calls).toEqual([joinMetric({ status: 'success' })])
})

test.each([
  ['FirebaseSessionError', 'true'],
  ['Error', 'false'],
])('a join that fails with %s is shown, and left once the box is closed', async (name, firebaseError) => {
  const box = Promise.withResolvers<void>()
  desktop.showMessageBox.mockReturnValue(box.promise)
  session.startNewSession.mockRejectedValue(Object.assign(new Error('No way'), { name }))
  void connect()
  await flushPromises()
  expect(metrics.sendMetric.mock.calls).toEqual([joinMetric({ status: 'failed', firebaseError })])
  expect(voice.microphone.muteAudio).toHaveBeenCalledBefore(desktop.showMessageBox)
  expect(session.leaveSession).not.toHaveBeenCalled()
  box.resolve()
  await flushPromises()
  expect(session.leaveSession).toHaveBeenCalledBefore(frontend.closeSharingWindow)
})

test('a return to a lost call that fails is left to the session', async () => {
  session.startNewSession.mockRejectedValue(new Error('No way'))
  await connect({}, {}, 'connection-restored')
  expect(session.returnFailed).toHaveBeenCalledOnce()
  expect(desktop.showMessageBox).not.toHaveBeenCalled()
})

test('a join whose call is lost shows no error of its own, since the session tells of the loss', async () => {
  session.startNewSession.mockRejectedValue(new NoSessionError())
  await connect()
  expect(desktop.showMessageBox).not.toHaveBeenCalled()
})

test.each([
  ['before the session starts', 0],
  ['while the session starts', 1],
])('a leave %s ends the join at once, without an error', async (_name, starts) => {
  const [configuration, start] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  remoteConfig.getUseFocusMode2024.mockReturnValue(configuration.promise)
  session.startNewSession.mockReturnValue(start.promise)
  const connecting = connect()
  if (starts) configuration.resolve()
  await flushPromises()
  await useCall().leave()
  expect(frontend.closeSharingWindow).toHaveBeenCalledOnce()
  configuration.resolve()
  if (starts) start.reject(new Error('No session in progress'))
  await connecting
  expect(session.startNewSession).toHaveBeenCalledTimes(starts)
  expect(desktop.showMessageBox).not.toHaveBeenCalled()
})

test.each([
  [{ numberOfUserSessions: 3, hasSeenInviteYourTeam: false }, 1],
  [{ numberOfUserSessions: 2, hasSeenInviteYourTeam: false }, 0],
  [{ numberOfUserSessions: 3, hasSeenInviteYourTeam: true }, 0],
])('a leave with %o closes the window whatever fails, and offers %d invitations', async (settings, invitations) => {
  await connect(settings)
  appear()
  useMembers().localUser.videoEnabled = true
  chatHub.ask.mockRejectedValue(new Error('No chat'))
  session.leaveSession.mockRejectedValue(new Error('No server'))
  await useCall().leave()
  expect(voice.microphone.muteAudio).toHaveBeenCalledBefore(chatHub.ask)
  expect(voice.camera.toggleLocalVideo).toHaveBeenCalledWith(false)
  expect(mainMenu.showFeedbackBanner).toHaveBeenCalledOnce()
  expect(frontend.openInviteYourTeam).toHaveBeenCalledTimes(invitations)
  expect(frontend.closeSharingWindow).toHaveBeenCalledOnce()
})

test('a slow leave runs once, and reports repeated requests and its slowness', async () => {
  useFakeTimers()
  appear()
  session.leaveSession.mockImplementation(() => new Promise((resolve) => setTimeout(resolve, 12_000)))
  for (let request = 0; request < 4; request++) void useCall().leave()
  await vi.advanceTimersByTimeAsync(12_000)
  expect(vi.mocked(reportMessage).mock.calls.flat()).toEqual([
    'Leave called multiple times',
    'Leave called multiple times',
    'Leave from the sharing UI took more than 10s',
  ])
  expect(frontend.closeSharingWindow).toHaveBeenCalledOnce()
})

test.each([
  ['a lost connection', appear, 1],
  ['a failed try to return, which spares the open dialog', () => {}, 0],
])('%s ends the chat, the tutorial and the window, and no leave follows', async (_, begin, closedDialogs) => {
  begin()
  useCall().interrupted()
  await useCall().leave()
  expect(chatHub.send.mock.calls).toEqual([['session-ended']])
  expect(frontend.closeOnboardingGame).toHaveBeenCalledOnce()
  expect(frontend.closeDialog).toHaveBeenCalledTimes(closedDialogs)
  expect(frontend.closeSharingWindow).toHaveBeenCalledOnce()
  expect(session.leaveSession).not.toHaveBeenCalled()
  expect(mainMenu.showFeedbackBanner).not.toHaveBeenCalled()
})

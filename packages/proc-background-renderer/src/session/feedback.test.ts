// @vitest-environment jsdom
import { LocalStorageKey } from '@orvelle/lib-ipc/preferences/local-storage-key.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { ann, kitchen } from '../testing/people.ts'
import { Feedback } from './feedback.ts'
import { localUserOf } from './session-users.ts'

vi.mock('@orvelle/lib-ipc/helpers/os-info.ts', () => ({ getOSInfo: () => ({ name: 'Windows' }) }))

async function endSession({ seen = ['bob'], seconds = 10, hiddenForMs = -1000 }) {
  localStorage.setItem(LocalStorageKey.HIDE_FEEBACK_DIALOG, String(Date.now() + hiddenForMs))
  const deps = {
    cloud: { collectSessionFeedback: vi.fn() },
    frontend: { openFeedbackDialog: vi.fn() },
    logIntake: { sendLogsFromLogFiles: vi.fn() },
    signedInUid: vi.fn(() => 'ann'),
  }
  const feedback = new Feedback(deps)
  const localUser = { ...localUserOf(ann, 'laptop'), jid: 'me' }
  const session = { localUser, orvelle: kitchen, remoteUsersSeen: new Set(seen), startTime: new Date(0) }
  await feedback.maybeCollectUserFeedback(session, new Date(seconds * 1000))
  return { feedback, ...deps }
}

beforeEach(() => localStorage.clear())

test.each([
  [{}, 1, 1],
  [{ seconds: 9 }, 0, 0],
  [{ seen: ['me'] }, 0, 0],
  [{ hiddenForMs: 60_000 }, 0, 1],
])('a session with %o opens %i dialogs and takes %i ratings', async (session, dialogs, ratings) => {
  const { feedback, frontend, cloud } = await endSession(session)
  await feedback.sendFeedback(4, 'pairing', '')
  expect(frontend.openFeedbackDialog).toHaveBeenCalledTimes(dialogs)
  expect(cloud.collectSessionFeedback).toHaveBeenCalledTimes(ratings)
})

test("another user's rating and logs never go out under the last user's name", async () => {
  const { feedback, cloud, logIntake, signedInUid } = await endSession({})
  await feedback.submitLogToTolvane()
  signedInUid.mockReturnValue('bob')
  await Promise.all([feedback.sendFeedback(1, '', ''), feedback.submitLogToTolvane()])
  expect(logIntake.sendLogsFromLogFiles.mock.calls).toEqual([
    [{ userFeedback: true, orvelleId: 'kitchen', uid: 'ann' }],
  ])
  expect(cloud.collectSessionFeedback).not.toHaveBeenCalled()
})

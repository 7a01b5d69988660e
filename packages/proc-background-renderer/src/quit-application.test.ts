// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { desktop } from './testing/fake-desktop.ts'
import { quitApplication } from './quit-application.ts'

test('the application exits although the conference and the display monitor fail and the Main Menu hangs', async () => {
  const leave = vi.fn().mockRejectedValue(new Error('no network available'))
  await quitApplication({ onAppQuit: () => new Promise(() => {}) }, { inConference: async () => true, leave })
  expect(leave).toHaveBeenCalled()
  expect(desktop.quits).toEqual([true])
})

// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { desktop } from './testing/fake-desktop.ts'
import { quitApplication } from './quit-application.ts'

test('the application exits although the Main Menu hangs and the display monitor fails', async () => {
  await quitApplication({ onAppQuit: () => new Promise(() => {}) })
  expect(desktop.quits).toEqual([true])
})

// @vitest-environment jsdom
import { LocalStorageKey } from '@orvelle/lib-ipc/preferences/local-storage-key.ts'
import { expect, test, vi } from 'vitest'
import { shareFirstTerminal } from './share-first-terminal.ts'

const session = { isEnabled: false, isStuck: false, sharedWith: [] as boolean[] }
let isShown = true

vi.mock('@orvelle/lib-ipc/contracts/frontend-controller.ts', () => ({
  frontendControllerClient: () => ({ closeDialog: async () => {} }),
}))
vi.mock('@orvelle/lib-ipc/contracts/gallery.ts', () => ({
  galleryClient: () => ({
    remoteControlEnabled: Promise.resolve(session.isEnabled),
    async toggleRemoteControl() {
      expect(isShown).toBe(false)
      await new Promise((resolve) => setTimeout(resolve))
      if (!session.isStuck) session.isEnabled = !session.isEnabled
    },
    createPairshell: async () => void session.sharedWith.push(session.isEnabled),
  }),
}))
vi.mock('@orvelle/lib-ipc/contracts/reflexive-window-client.ts', () => ({
  ReflexiveWindowClient: class {
    hide = async () => void (isShown = false)
    showInactive = async () => void (isShown = true)
  },
}))

test.each([
  [true, true],
  [true, false],
  [false, true],
  [false, false],
])('with remote control %s and the box %s, the box holds before there is a shell', async (isEnabled, choice) => {
  Object.assign(session, { isEnabled, sharedWith: [] })
  await shareFirstTerminal(choice)
  expect(session.sharedWith).toEqual([choice])
  expect(localStorage.getItem(LocalStorageKey.DATE_OF_FIRST_SHARED_PAIRSHELL)).toMatch(/^\d{4}-.*Z$/)
})

test('when remote control stays on against the choice, nothing is shared, and the dialog comes back', async () => {
  localStorage.clear()
  Object.assign(session, { isEnabled: true, isStuck: true, sharedWith: [] })
  await expect(shareFirstTerminal(false)).rejects.toThrow('as chosen')
  expect([session.sharedWith, localStorage.length, isShown]).toEqual([[], 0, true])
})

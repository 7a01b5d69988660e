// @vitest-environment jsdom
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { resetServices, services } from './testing/fake-clients.ts'
import { useWorkingCopies } from './working-copies.ts'

vi.mock('./clients.ts', () => import('./testing/fake-clients.ts'))
beforeEach(resetServices)

async function load() {
  const onJoin = { muteMicOnJoin: false, shareAllWindowsOnJoin: true }
  services.getUserProfile.mockResolvedValue({ name: 'Ann', showTour: true, onJoin })
  services.getLocalAppSettings.mockResolvedValue({ isSharingAOT: false, numberOfUserSessions: 3 })
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const copies = scope.run(useWorkingCopies)!
  await flushPromises()
  return { ...copies, profile: copies.editedUserProfile.value!, settings: copies.editedLocalAppSettings.value! }
}

test('only changed keys are saved: settings at once, the profile 800 ms after its last change', async () => {
  const { profile, settings } = await load()
  settings.isSharingAOT = true
  profile.name = 'Anna'
  await vi.advanceTimersByTimeAsync(799)
  profile.onJoin.muteMicOnJoin = true
  await vi.advanceTimersByTimeAsync(799)
  expect(services.updateLocalAppSettings.mock.calls).toEqual([[{ isSharingAOT: true }]])
  expect(services.updateUserProfile).not.toHaveBeenCalled()

  await vi.advanceTimersByTimeAsync(1)
  const changes = { name: 'Anna', onJoin: { muteMicOnJoin: true, shareAllWindowsOnJoin: true } }
  expect(services.updateUserProfile.mock.calls).toEqual([[{ profile: changes, store: true }]])
})

test('a pending change is saved once when the window goes', async () => {
  const { profile, savePendingChanges } = await load()
  profile.name = 'Anna'
  window.dispatchEvent(new Event('pagehide'))
  expect(services.updateUserProfile).toHaveBeenCalledOnce()

  savePendingChanges()
  await vi.runAllTimersAsync()
  expect(services.updateUserProfile).toHaveBeenCalledOnce()
})

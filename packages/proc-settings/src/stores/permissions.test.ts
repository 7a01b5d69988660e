// @vitest-environment jsdom
import { openExternal } from '@orvelle/lib-components/window/open-external.ts'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, test, vi } from 'vitest'
import { frontend, system } from '../clients.ts'
import { usePermissions } from './permissions.ts'

vi.mock('../clients.ts', () => import('../testing/fake-clients.ts'))
vi.mock('@orvelle/lib-components/window/open-external.ts')
vi.mock('@orvelle/lib-ipc/contracts/remote-control-client.ts', () => ({
  remoteControlClient: () => ({ remoteControlAllowed: () => Promise.resolve(true) }),
}))
beforeEach(() => {
  vi.resetAllMocks()
  setActivePinia(createPinia())
})

const setMicrophone = (status: 'granted' | 'denied' | 'not-determined') =>
  vi
    .mocked(system.getMediaAccessStatus)
    .mockImplementation(async (kind) => (kind === 'microphone' ? status : 'granted'))

test('the system is asked while it still prompts; opened settings never count as granted', async () => {
  vi.useFakeTimers()
  const store = usePermissions()
  setMicrophone('not-determined')
  await store.requestAudioRecordingAccess()
  setMicrophone('denied')
  await store.requestAudioRecordingAccess()
  expect(system.askForMediaAcess).toHaveBeenCalledOnce()
  expect(openExternal).toHaveBeenCalledOnce()

  await vi.advanceTimersByTimeAsync(3000)
  await store.updatePermissions()
  expect(store.permissions.audioPrivacySettingsOpened).toBe(true)
  expect(store.gotoPermissionsViewIfNecessary()).toBe(true)
  vi.useRealTimers()
})

test('the guide closes only when a permission has changed', async () => {
  const store = usePermissions()
  setMicrophone('denied')
  await store.updatePermissions()
  await store.closeGuideIfPermissionsChanged()
  expect(frontend().closeDialog).not.toHaveBeenCalled()
  setMicrophone('granted')
  await store.closeGuideIfPermissionsChanged()
  expect(frontend().closeDialog).toHaveBeenCalledOnce()
  expect(store.gotoPermissionsViewIfNecessary()).toBe(false)
})

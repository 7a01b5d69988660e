import { createPinia, setActivePinia } from 'pinia'
import { expect, test, vi } from 'vitest'
import { usePreferences } from './preferences.ts'

const session = vi.hoisted(() => ({
  numLocalWindowsShared: Promise.resolve(0),
  enableRemoteControl: vi.fn(),
  disableRemoteControl: vi.fn(),
}))
vi.mock('../clients.ts', async () => ({
  ...(await import('../testing/fake-clients.ts')),
  sessionWindow: () => session,
}))
vi.stubGlobal('localStorage', { getItem: () => null })

test.each([
  { isAllowed: false, shared: 0, call: 'forbid' },
  { isAllowed: false, shared: 1, call: 'forbid' },
  { isAllowed: true, shared: 0, call: 'allow' },
  { isAllowed: true, shared: 1, call: undefined },
])('remote control in the running session: %j', async ({ isAllowed, shared, call }) => {
  setActivePinia(createPinia())
  const calls: string[] = []
  session.enableRemoteControl.mockImplementation(async () => void calls.push('allow'))
  session.disableRemoteControl.mockImplementation(async () => void calls.push('forbid'))
  session.numLocalWindowsShared = Promise.resolve(shared)
  usePreferences().updateLocalAppSettings({ allowRemoteControlOnLaunch: isAllowed })
  await new Promise(setImmediate)
  expect(calls).toEqual(call ? [call] : [])
})

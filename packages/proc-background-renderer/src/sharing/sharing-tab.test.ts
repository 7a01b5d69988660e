// @vitest-environment jsdom
import { DelegatingEventEmitter } from '@orvelle/lib-base/emitter.ts'
import { Scope } from '@orvelle/lib-base/scope.ts'
import type { SharingTabEvents, SharingTabLooks, SharingTabRequest } from '@orvelle/lib-ipc/contracts/sharing-tab.ts'
import type { OrvelleDisplay } from '@orvelle/lib-ipc/contracts/types/displays.ts'
import type { RemoteWindowInfo } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'
import { nothingShared } from '@orvelle/lib-surfaces/filtered-windows.ts'
import { makeWindow } from '@orvelle/lib-surfaces/testing/make-window.ts'
import { expect, test, vi } from 'vitest'
import type { LocalSharesEvents } from './local-shares.ts'
import { SharingTab } from './sharing-tab.ts'

vi.mock('@orvelle/lib-ipc/settings/installation.ts', () => ({ installation: () => ({ mainProcessId: 5 }) }))

async function openTab() {
  const shown: Record<number, readonly SharingTabRequest[]>[] = []
  const calls: unknown[] = []
  const note =
    (name: string) =>
    async (...args: unknown[]) =>
      void calls.push([name, ...args])
  const tab = Object.assign(new DelegatingEventEmitter<SharingTabEvents>(), {
    start: note('start'),
    show: async (windows: ReadonlyMap<number, readonly SharingTabRequest[]>) =>
      void shown.push(Object.fromEntries(windows)),
    stop: note('stop'),
  })
  const [own, shared] = [makeWindow(1), makeWindow(2)]
  const pairWindow = makeWindow(3, { pid: 5, title: 'Orvelle - Remote Window' })
  const filteredWindows = { ...nothingShared, shareableWindows: [own, shared, pairWindow], sharedWindows: [shared] }
  const shares = Object.assign(new DelegatingEventEmitter<LocalSharesEvents>(), { filteredWindows })
  const scope = new Scope()
  new SharingTab({
    tab,
    drawButtons: async () => ({}) as SharingTabLooks,
    shares,
    sharing: { startSharingWindow: note('share'), stopSharingWindow: (wid) => void note('unshare')(wid) },
    conferences: { broadcast: note('broadcast') },
    scale: () => 1,
    remoteWindows: () => [{ localWid: 4, mode: 'control' } as RemoteWindowInfo],
    setMode: (...change) => void note('mode')(...change),
    isFollowModeOn: () => true,
  }).open(scope, { colorId: 6 })
  await expect.poll(() => shown).toHaveLength(1)
  calls.splice(0)
  return { tab, shares, scope, shown, calls }
}

const remoteButtons = ['StartDrawing', 'PreventRemoteControl', 'RequestFollow']

test('every window gets the buttons that make sense for it, and only those of others while a display is shared', async () => {
  const { shares, scope, shown, calls } = await openTab()
  shares.emit('shared-windows', shares.filteredWindows)
  shares.filteredWindows = { ...shares.filteredWindows, sharedDisplay: {} as OrvelleDisplay }
  shares.emit('shared-windows', shares.filteredWindows)
  await expect.poll(() => shown).toHaveLength(2)
  expect(shown).toEqual([{ 1: ['StartSharing'], 2: ['StopSharing'], 4: remoteButtons }, { 4: remoteButtons }])
  scope.end()
  await expect.poll(() => calls).toEqual([['stop']])
})

test.for<[SharingTabRequest, unknown[]]>([
  ['StartSharing', ['share', 4]],
  ['StopSharing', ['unshare', 4]],
  ['StartDrawing', ['mode', 4, 'draw']],
  ['StopDrawing', ['mode', 4, 'view']],
  ['AllowRemoteControl', ['mode', 4, 'control']],
  ['PreventRemoteControl', ['mode', 4, 'view']],
  ['RequestFollow', ['broadcast', { event: 'REQUEST_FOLLOW' }]],
])('a click on %s', async ([request, expected]) => {
  const { tab, calls } = await openTab()
  tab.emit('request', request, 4)
  await expect.poll(() => calls).toEqual([expected])
})

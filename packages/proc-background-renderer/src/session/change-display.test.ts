// @vitest-environment jsdom
import type { DisplayChangeRequest } from '@orvelle/lib-ipc/contracts/types/displays.ts'
import type { SessionConnectionState } from '@orvelle/lib-ipc/contracts/types/session.ts'
import { nothingShared } from '@orvelle/lib-surfaces/filtered-windows.ts'
import { expect, test } from 'vitest'
import { display } from '../testing/fake-desktop.ts'
import { DisplayChanger } from './change-display.ts'

const [current, other] = [display(1, 0), display(2, 1280)]
const fromTray = { osChange: false, targetDisplay: other, fromPicker: false, removedDisplays: [], resizedDisplays: [] }
const fromPicker = { ...fromTray, fromPicker: true }
const bySystem = { ...fromTray, osChange: true, targetDisplay: null, removedDisplays: [other] }
const followsSession = 'close dialog, to session window, tell capture, move windows'
const endsShare = `close pair windows, unshare, ${followsSession}`

test.for<[SessionConnectionState, string, DisplayChangeRequest, string, ('shared' | 'kept')?]>([
  ['NOT_CONNECTED', 'the system', bySystem, 'to main menu, tell capture, move windows'],
  ['NOT_CONNECTED', 'a picker', fromPicker, 'to target, tell capture, move windows'],
  ['CONNECTING', 'the tray', fromTray, 'close dialog, unshare, to target, tell capture, move windows'],
  ['CONNECTED', 'a picker', fromPicker, 'to target, tell capture, refresh dialog'],
  ['CONNECTED', 'the tray, to the same display', { ...fromTray, targetDisplay: current }, '', 'shared'],
  ['CONNECTED', 'the system, during a share', bySystem, endsShare, 'shared'],
  ['CONNECTED', 'the system, to another than the kept display', bySystem, followsSession, 'kept'],
  ['CONNECTED', 'the system, to the kept display', { ...bySystem, resizedDisplays: [current] }, endsShare, 'kept'],
  ['DISCONNECTING', 'the system', bySystem, '', 'shared'],
])('%s, changed by %s', async ([state, , request, expected, share]) => {
  const { changer, steps } = start(state, share)
  await changer.changeDisplay(request)
  expect([steps.join(', '), changer.isChanging]).toEqual([expected, false])
})

test('a choice of the user waits for the end of a change by the system', async () => {
  const { changer, steps } = start('NOT_CONNECTED')
  await Promise.all([bySystem, fromPicker].map((request) => changer.changeDisplay(request)))
  const rest = ['tell capture', 'move windows']
  expect(steps).toEqual(['to main menu', ...rest, 'to target', ...rest])
})

function start(state: SessionConnectionState, share?: 'shared' | 'kept') {
  const steps: string[] = []
  const note = (name: string) => void steps.push(changer.isChanging ? name : `unmarked ${name}`)
  const step = (name: string) => async () => note(name)
  const changer: DisplayChanger = new DisplayChanger({
    sessions: { state },
    screenBounds: {
      display: current,
      isOn: (target) => target === current,
      configureForDisplayInfo: step('to target'),
    },
    displayFollowing: {
      updateScreenBoundsAccordingToSettingsWindow: step('to main menu'),
      updateDisplayAccordingToSharing: step('to session window'),
      repositionWindowsOnNewDisplay: step('move windows'),
    },
    conferences: { changeCapturerConfiguration: step('tell capture') },
    shares: {
      filteredWindows: { ...nothingShared, sharedDisplay: share && current },
      unshareAll: () => note('unshare'),
    },
    sharingDialog: { close: step('close dialog'), refresh: step('refresh dialog') },
    keepsDisplayShare: () => share === 'kept',
    closePairWindows: () => note('close pair windows'),
  })
  return { changer, steps }
}

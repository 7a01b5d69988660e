import { expect, test } from 'vitest'
import { formatStoredSettings, parseStoredSettings } from './stored-settings.ts'

const defaults = parseStoredSettings(null)

test.each(['', '{"settings":', 'null', '{"settings":{"localAppSettings":7}}'])('%j gives the defaults', (json) => {
  expect(parseStoredSettings(json)).toEqual(defaults)
  expect(defaults).toMatchObject({ allowRemoteControlOnLaunch: true, panelHeightPercentages: [75, 25] })
})

test('stored values replace the defaults whole', () => {
  const settings = { ...defaults, hasSeenWhatsNew: { '1.0': true }, keyboardShortcutsEnabled: false }
  settings.panelHeightPercentages = [60, 40]
  expect(parseStoredSettings(formatStoredSettings(settings))).toEqual(settings)
})

test('a missing or damaged value loses only itself', () => {
  const localAppSettings = {
    isSharingAOT: true,
    pendingAppURLs: 'x',
    staleFriends: [null],
    panelHeightPercentages: [1],
  }
  expect(parseStoredSettings(JSON.stringify({ settings: { localAppSettings } }))).toEqual({
    ...defaults,
    isSharingAOT: true,
  })
})

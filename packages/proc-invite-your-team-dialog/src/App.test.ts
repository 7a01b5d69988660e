// @vitest-environment jsdom
import { IYT_SEND_EMAILS_BUTTON_ID } from '@orvelle/lib-components/element-ids.ts'
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import App from './App.vue'

const inviteUsersWithEmail = vi.hoisted(() => vi.fn())
vi.mock('@orvelle/lib-ipc/contracts/settings.ts', () => ({
  settingsClient: () => ({ inviteUsersWithEmail, onInviteYourTeamComplete: () => new Promise(() => {}) }),
}))

test('Send can be repeated for those who were not invited, but not while the dialog is closing', async () => {
  inviteUsersWithEmail.mockResolvedValueOnce(['carol@example.com']).mockResolvedValue([])
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const dialog = mount(App, { global: { stubs: ['Titlebar'] } })
  const [first, second] = dialog.findAll('input')
  await first!.setValue('bob@example.com')
  await second!.setValue('carol@example.com ')
  for (let click = 0; click < 3; click++) {
    await dialog.get(`#${IYT_SEND_EMAILS_BUTTON_ID}`).trigger('click')
    await flushPromises()
  }
  expect(inviteUsersWithEmail.mock.calls.map(([{ emails }]) => emails)).toEqual([
    ['bob@example.com', 'carol@example.com'],
    ['carol@example.com'],
  ])
})

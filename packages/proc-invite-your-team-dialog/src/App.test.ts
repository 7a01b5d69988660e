// @vitest-environment jsdom
import { IYT_SEND_EMAILS_BUTTON_ID } from '@orvelle/lib-components/element-ids.ts'
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import App from './App.vue'

const inviteUsersWithEmail = vi.hoisted(() => vi.fn())
vi.mock('@orvelle/lib-ipc/contracts/settings.ts', () => ({
  settingsClient: () => ({ inviteUsersWithEmail, onInviteYourTeamComplete: () => new Promise(() => {}) }),
}))

test('a click on Send while the dialog is closing sends nothing again', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const dialog = mount(App, { global: { stubs: ['Titlebar'] } })
  await dialog.get('input').setValue('bob@example.com')
  for (let click = 0; click < 2; click++) {
    await dialog.get(`#${IYT_SEND_EMAILS_BUTTON_ID}`).trigger('click')
    await flushPromises()
  }
  expect(inviteUsersWithEmail).toHaveBeenCalledOnce()
})

// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import { holdAnswer, resetServices, services } from '../testing/fake-clients.ts'
import Integrations from './Integrations.vue'

vi.mock('../clients.ts', () => import('../testing/fake-clients.ts'))
vi.mock('@orvelle/lib-ipc/settings/installation.ts', () => ({ installation: () => ({ settings: {} }) }))

const token = (note: string) => ({ id: `id of ${note}`, note })

beforeEach(() => {
  resetServices()
  services.getAllAPITokens.mockResolvedValue([token('old')])
  services.requestNewAPIToken.mockImplementation(async (_user, note: string) => ({ ...token(note), secret: 's3cret' }))
})

async function openTab() {
  const tab = mount(Integrations)
  await flushPromises()
  const click = (selector: string) => tab.get(selector).trigger('click').then(flushPromises)
  async function create(note: string) {
    await tab.get('input').setValue(note)
    await click('.new-token > button')
  }
  return { tab, click, create, error: () => tab.get('.error-label').text() }
}

test('a late list keeps the choice and adds no token twice, and the chosen token is revoked once', async () => {
  const list = holdAnswer('getAllAPITokens')
  const { tab, click, create } = await openTab()
  await create('first')
  await create('second')
  await tab.get('select').setValue('first')
  list.resolve([token('old'), token('first')])
  await flushPromises()
  expect(tab.findAll('option:enabled').map((option) => option.text())).toEqual(['second', 'first', 'old'])

  const revoke = holdAnswer('revokeAPIToken')
  for (let clicks = 0; clicks < 3; clicks++) await click('.revoke')
  revoke.resolve(undefined)
  await flushPromises()
  expect(services.revokeAPIToken.mock.calls).toEqual([[{ uid: 'ann' }, 'id of first']])
  expect(tab.get('select').element.value).toBe('second')
  expect(tab.findAll('.api-key')).toHaveLength(1)
  expect(tab.get('.revoke').text()).toBe('Revoke')
})

test('the field says why no token was made', async () => {
  const { create, error } = await openTab()
  await create('')
  expect(error()).toBe('Token must have a label.')
  await create('old')
  expect(error()).toBe('The name for your token must be unique. Please change the name.')
  services.requestNewAPIToken.mockRejectedValueOnce(new Error('Error calling v1/apikey: too many'))
  await create('Old')
  expect(error()).toBe('Error calling v1/apikey: too many')

  services.getUserProfile.mockResolvedValue(null)
  await create('Old')
  expect(error()).toBe('Fatal: could not get userProfile. Closing.')
  await vi.advanceTimersByTimeAsync(2000)
  expect(services.closeDialog).toHaveBeenCalledOnce()
})

test('a copy that failed can be tried again', async () => {
  const { tab, click, create } = await openTab()
  await create('new')
  services.writeClipboardText.mockRejectedValueOnce(new Error('no clipboard'))
  await click('.api-key button')
  expect(tab.get('.api-key button').text()).toBe('Copy')
  await click('.api-key button')
  expect(tab.get('.api-key button').text()).toBe('Copied!')
})

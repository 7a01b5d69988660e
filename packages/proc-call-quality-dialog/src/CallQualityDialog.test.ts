// @vitest-environment jsdom
import { DelegatingEventEmitter } from '@orvelle/lib-base/emitter.ts'
import ExternalLink from '@orvelle/lib-components/ExternalLink.vue'
import type { CallQualityLevel } from '@orvelle/lib-ipc/contracts/types/call-quality.ts'
import { enableAutoUnmount, mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import CallQualityDialog from './CallQualityDialog.vue'

const session = new DelegatingEventEmitter<{ ANY_PART: [quality?: unknown] }>()
const settings = { networkHelpUrl: '/network', performanceHelpUrl: '/cpu', videoBridgeHelpUrl: '/bridge' }
vi.mock('@orvelle/lib-ipc/contracts/session-api.ts', () => ({ sessionApiClient: () => session }))
vi.mock('@orvelle/lib-ipc/settings/installation.ts', () => ({
  installation: () => ({ settings: { ...settings, supportUrl: '/support' } }),
}))
vi.useFakeTimers()
enableAutoUnmount(afterEach)

const open = () => mount(CallQualityDialog, { global: { stubs: { Titlebar: true } } })

function rate(levels: CallQualityLevel[], isBridged = false) {
  const [speed, quality, performance] = levels.map((level) => ({ descriptor: { level } }))
  session.emit('ANY_PART', { overall: { level: levels[0], isBridged }, network: { speed, quality }, performance })
}

test('says how to get insights after two seconds without a rating, and shows a late one', async () => {
  const insights = open().get('.insights')
  await vi.advanceTimersByTimeAsync(1999)
  expect(insights.text()).toBe('')
  await vi.advanceTimersByTimeAsync(1)
  expect(insights.text()).toContain('Share a window or enable your webcam')

  rate(['unavailable', 'excellent', 'excellent'])
  await vi.advanceTimersByTimeAsync(0)
  expect(insights.findAll('li').map((item) => item.text())).toEqual([
    'Network Speed: unavailable',
    "Network Quality: excellentWe're not experiencing any loss of data packets.",
    "CPU Capacity: excellentWe're not sensing any decrease in app performance.",
    'Connection Type: Your are on an encrypted P2P (peer-to-peer) connection (Learn more).',
  ])

  rate(['unavailable', 'unavailable', 'excellent'])
  await vi.advanceTimersByTimeAsync(0)
  expect(insights.text()).not.toContain('Connection Type')
})

test('keeps an early rating, links the help articles, and falls back at an empty event', async () => {
  const dialog = open()
  rate(['bad', 'excellent', 'good'], true)
  await vi.advanceTimersByTimeAsync(5000)
  expect(dialog.text()).toContain('Your Orvelle connection quality is bad - here are the details:')
  expect(dialog.findAllComponents(ExternalLink).map((link) => [link.text(), link.props('href')])).toEqual([
    ['Learn how you can improve it.', '/network'],
    ['Learn how you can optimize it even further.', '/cpu'],
    ['Learn more.', '/bridge'],
    ['here', '/support'],
  ])

  session.emit('ANY_PART')
  await vi.advanceTimersByTimeAsync(0)
  expect(dialog.text()).toContain('Share a window')
})

import { Scope } from '@orvelle/lib-base/scope.ts'
import type { CpuAndMemInfo } from '@orvelle/lib-ipc/contracts/types/machine.ts'
import { delay, range } from 'es-toolkit'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { MetricsService } from './metrics-service.ts'
import type { PostMetrics } from './metrics.ts'
import { RtcStats } from './rtc-stats.ts'

vi.mock('@orvelle/lib-ipc/helpers/os-info.ts', () => ({ getOSNameAndVersion: () => 'Windows 10' }))

const post = vi.fn<PostMetrics>()
const bodies = () => post.mock.calls.map(([, , options]) => options!.body as Record<string, unknown>)
const session = { profile: { uid: 'ann' }, orvelle: { id: 'kitchen' }, localUser: { jid: '', avJid: '' } }
const pass = (timeMs: number) => vi.advanceTimersByTimeAsync(timeMs)

beforeEach(() => {
  vi.useFakeTimers()
  post.mockReset().mockImplementation(async () => new Response())
})
afterEach(() => void vi.useRealTimers())

function createMetrics() {
  const orvelleProcessesCpu = [{ name: 'http://a/b?room=Kitchen' }, { name: 'Ready?' }]
  const getCpuAndMemInfo = () => delay(100).then(() => ({ orvelleProcessesCpu }) as CpuAndMemInfo)
  return new MetricsService({
    post,
    machine: { getCpuAndMemInfo, getInitialMachineState: vi.fn() },
    native: { getCpuThrottlingStats: () => Promise.reject(new Error('not here')) },
  })
}

test("an event has the last camera state, ids that came later, and not the last session's start", async () => {
  const metrics = createMetrics()
  await metrics.addEvent('cpu-event', {})
  metrics.setStartTime(5)
  const localUser = { jid: '', avJid: '' }
  metrics.start(new Scope(), { ...session, localUser })
  localUser.jid = 'late'
  for (const isEnabled of [true, false]) metrics.onLocalVideoChanged(isEnabled)
  await pass(5000)
  expect(bodies()).toMatchObject([{ payload: { localVideoEnabled: false }, jid: 'late', startTime: 0 }])
})

test('a new session during a CPU sample leaves one timer, and no address keeps its query', async () => {
  const metrics = createMetrics()
  const first = new Scope()
  metrics.start(first, session)
  await pass(60_050)
  first.end()
  metrics.start(new Scope(), session)
  await pass(100)
  expect(vi.getTimerCount()).toBe(1)
  expect(bodies()).toMatchObject([{ payload: { orvelleProcessesCpu: [{ name: 'http://a/b' }, { name: 'Ready?' }] } }])
})

function createStatistics() {
  const statistics = new RtcStats(post, () => session)
  let time = 0
  return (count: number) => range(count).forEach(() => statistics.sendRtcMetrics(['getstats', {}], time++, ['role:a']))
}

test('statistics that never pause leave every 30 seconds', async () => {
  const add = createStatistics()
  for (let count = 0; count < 16; count++) {
    add(1)
    await pass(4000)
  }
  expect(bodies().map(({ batch }) => batch)).toMatchObject([{ length: 8 }, { length: 8 }])
})

test.each([
  { arriving: 200, kept: range(500) },
  { arriving: 201, kept: range(300, 501) },
])(
  'a refused batch of 300 goes again only if there is room beside $arriving new entries',
  async ({ arriving, kept }) => {
    const add = createStatistics()
    post.mockImplementationOnce(async () => {
      add(arriving)
      return new Response('', { status: 500 })
    })
    add(300)
    await pass(10_000)
    const tags = ['role:a', 'service:orvelle-desktop']
    expect(bodies()[1]!.batch).toEqual(kept.map((timestamp) => ({ data: ['getstats', {}], tags, timestamp })))
  },
)

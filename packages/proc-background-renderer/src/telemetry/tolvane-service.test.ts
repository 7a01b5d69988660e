// @vitest-environment jsdom
import type { LogEvent } from '@orvelle/lib-log-intake/config/init-configuration.ts'
import { createTolvaneLogs } from '@orvelle/lib-log-intake/tolvane-logs.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { TolvaneService } from './tolvane-service.ts'

function createClient() {
  const client = createTolvaneLogs({ defaultSite: 'a.example', intakePrefix: '', documentationSite: '' })
  onTestFinished(client.stop)
  return client
}

test('a record keeps the user and the room of the moment in which it came', async () => {
  const events: LogEvent[] = []
  const client = createClient()
  client.init({ clientToken: 'token', telemetrySampleRate: 0, beforeSend: (event) => events.push(event) < 0 })
  const service = new TolvaneService(client, 'background-renderer')
  const changes = [
    () => service.setUserId('ann'),
    () => service.setOrvelleId('kitchen'),
    () => service.unsetOrvelleId(),
    () => service.unsetUserId(),
  ]
  for (const change of changes) {
    change()
    service.uploadLog({ owner: ['orvelle'], message: 'Hello', level: 'info', context: {} })
  }
  await vi.waitUntil(() => events.length === changes.length)
  expect(events.map(({ usr, orvelle }) => [Reflect.get(Object(usr), 'id'), orvelle])).toEqual([
    ['ann', undefined],
    ['ann', { id: 'kitchen' }],
    ['ann', undefined],
    [undefined, undefined],
  ])
})

test("a client that hasn't started can't send the log files", async () => {
  await expect(new TolvaneService(createClient(), 'background-renderer').sendLogsFromLogFiles({})).rejects.toThrow(
    'no log intake',
  )
  expect(localStorage).toHaveLength(0)
})

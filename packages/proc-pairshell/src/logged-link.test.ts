import { Scope } from '@orvelle/lib-base/scope.ts'
import type { TerminalNotices, TerminalReports } from '@orvelle/lib-ipc/contracts/terminal-channels.ts'
import { Logger } from '@orvelle/lib-ipc/logging/logger.ts'
import { expect, test, vi } from 'vitest'
import { loggedLink } from './logged-link.ts'

const flags = vi.hoisted(() => ({
  getFeatureFlag: async () => false,
  change: (_change: { flag: string; value: boolean }) => {},
  on: (_event: string, listener: typeof flags.change) => (flags.change = listener),
}))
vi.mock('@orvelle/lib-ipc/contracts/feature-flags.ts', () => ({ featureFlagsClient: () => flags }))

test('messages pass unchanged, and their lengths are logged while the flag is on', async () => {
  const debug = vi.spyOn(Logger.prototype, 'debug')
  const sent: unknown[] = []
  const received: unknown[] = []
  let receive = (_text: string) => {}
  const link = loggedLink<TerminalReports, TerminalNotices>(new Scope(), 'ann:terminal:7', {
    send: (name, ...[payload]) => void sent.push([name, payload]),
    listen: (_name, listener) => ((receive = listener as typeof receive), () => {}),
  })
  link.listen('pty-data', (text) => received.push(text))
  await Promise.resolve()
  link.send('input-data', 'secret')
  expect(debug).not.toHaveBeenCalled()

  flags.change({ flag: 'debug_pairshell', value: true })
  link.send('input-data', 'secret')
  receive('text')
  expect(debug.mock.calls).toEqual([
    ['Sending input-data', { uid: 'ann:terminal:7', length: 6 }],
    ['Received pty-data', { uid: 'ann:terminal:7', length: 4 }],
  ])
  expect([sent, received]).toEqual([Array(2).fill(['input-data', 'secret']), ['text']])
})

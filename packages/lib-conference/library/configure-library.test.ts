import type { Logger } from '@orvelle/lib-ipc/logging/logger.ts'
import { expect, test, vi } from 'vitest'
import { logTransport } from './configure-library.ts'

test.each([
  [
    ['[xmpp]', 'connecting to', 'wss://a.example/x?room=r&token=abc.def'],
    '[xmpp] connecting to wss://a.example/x?room=r&token=[redacted]',
  ],
  [['[bridge]', 'wss://a.example/?pwd=secret&x=1'], '[bridge] wss://a.example/?pwd=[redacted]&x=1'],
  [['[xmpp]', 'P2P STUN servers: ', [{ urls: 'stun:a' }]], '[xmpp] P2P STUN servers:  [{"urls":"stun:a"}]'],
])('logs %j', (args, line) => {
  const info = vi.fn()
  logTransport({ info } as unknown as Logger).log('2026-01-01', ...args)
  expect(info).toHaveBeenCalledWith(line)
})

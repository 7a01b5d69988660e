import { expect, test, vi } from 'vitest'
import { remoteUserOf } from '../session/session-users.ts'
import { participant } from '../testing/people.ts'
import { ChatRelay } from './chat-relay.ts'

test('a burst of file messages reaches the hub in order, the first at once, also when the hub refuses one', async () => {
  const hub = { ask: vi.fn().mockResolvedValue(true) }
  const relay = new ChatRelay(hub, { sendChatMessage: vi.fn() })
  hub.ask.mockRejectedValueOnce(new Error('no chat window'))
  const messages = ['a', 'b', 'c'].map(
    (fileId) => ({ event: 'FILE_TRANSFER_COMPLETE', fileId, success: true }) as const,
  )
  for (const message of messages) relay.receiveFile(message, remoteUserOf(participant('bob')))
  expect(hub.ask).toHaveBeenCalledOnce()
  await vi.waitUntil(() => hub.ask.mock.calls.length === 3)
  expect(hub.ask.mock.calls.map(([, { participantId, message }]) => [participantId, message])).toEqual(
    messages.map((message) => ['bob', JSON.stringify(message)]),
  )
})

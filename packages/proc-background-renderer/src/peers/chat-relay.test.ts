import { expect, test, vi } from 'vitest'
import { remoteUserOf } from '../session/session-users.ts'
import { participant } from '../testing/people.ts'
import { ChatRelay } from './chat-relay.ts'

function setUp() {
  const hub = { ask: vi.fn().mockResolvedValue(true), on: vi.fn() }
  const chat = {
    sendChatMessage: vi.fn(),
    sendFileTransferMetadata: vi.fn(),
    sendFileTransferData: vi.fn(),
    sendFileTransferComplete: vi.fn(),
  }
  return { hub, chat, relay: new ChatRelay(hub, chat) }
}

test('a burst of file messages reaches the hub in order, the first at once, also when the hub refuses one', async () => {
  const { hub, relay } = setUp()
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

test("the chat window's bytes reach the conference as one buffer", () => {
  const { hub, chat } = setUp()
  const [, receive] = hub.on.mock.calls.find(([channel]) => channel === 'webrtc-file-transfer-data')!
  receive({ to: '', metadata: { chunkIndex: 0 }, data: Uint8Array.of(1, 255) })
  expect(chat.sendFileTransferData).toHaveBeenCalledWith('', Uint8Array.of(1, 255), { chunkIndex: 0 })
})

import { EventEmitter } from 'node:events'
import type { RoutedChatRecord } from '@orvelle/lib-ipc/contracts/types/chat.ts'
import type { IpcRenderer } from 'electron'
import { expect, test, vi } from 'vitest'
import { remoteUserOf } from '../session/session-users.ts'
import { participant } from '../testing/people.ts'
import { ChatRelay } from './chat-relay.ts'

function setUp() {
  const hub = Object.assign(new EventEmitter(), {
    invoke: vi.fn(async (_channel: string, _record: RoutedChatRecord) => {}),
  })
  const chat = {
    ...{ sendChatMessage: vi.fn(), sendChatMessageEdit: vi.fn(), sendChatMessageDelete: vi.fn() },
    ...{ sendFileTransferMetadata: vi.fn(), sendFileTransferData: vi.fn(), sendFileTransferComplete: vi.fn() },
  }
  return { hub, chat, relay: new ChatRelay(hub as unknown as IpcRenderer, chat) }
}

test('a burst of file messages reaches the hub in order, the first at once, also when the hub refuses one', async () => {
  const { hub, relay } = setUp()
  hub.invoke.mockRejectedValueOnce(new Error('no chat window'))
  const messages = ['a', 'b', 'c'].map(
    (fileId) => ({ event: 'FILE_TRANSFER_COMPLETE', fileId, success: true }) as const,
  )
  for (const message of messages) relay.receiveFile(message, remoteUserOf(participant('bob')))
  expect(hub.invoke).toHaveBeenCalledOnce()
  await vi.waitUntil(() => hub.invoke.mock.calls.length === 3)
  expect(hub.invoke.mock.calls.map(([, { participantId, message }]) => [participantId, message])).toEqual(
    messages.map((message) => ['bob', JSON.stringify(message)]),
  )
})

test("the chat window's bytes reach the conference as one buffer", () => {
  const { hub, chat } = setUp()
  hub.emit('webrtc-file-transfer-data', {}, { to: '', metadata: { chunkIndex: 0 }, data: [1, 255] })
  expect(chat.sendFileTransferData).toHaveBeenCalledWith('', Uint8Array.of(1, 255), { chunkIndex: 0 })
})

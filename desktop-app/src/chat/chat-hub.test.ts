import { EventEmitter } from 'node:events'
import type { RoutedChatRecord } from '@orvelle/lib-ipc/contracts/types/chat.ts'
import { ipcMain } from '@orvelle/shell/electron.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { registerChatHub } from './chat-hub.ts'
import type { ChatWindow } from './chat-window.ts'

const sessionPages: EventEmitter[] = []
vi.mock('../windows/registered-page.ts', () => ({
  registeredPage: (name: string) => (name === 'gallery' ? sessionPages.at(-1) : undefined),
}))

function setUp() {
  const page = { send: vi.fn() }
  const batches = { add: vi.fn(), isSubscribed: vi.fn(() => false) }
  const chat = {
    batches,
    browserWindow: { webContents: page } as object | undefined,
    startSession: vi.fn(),
    endSession: vi.fn(),
    hide: vi.fn(),
    isInSession: true,
  }
  const unregisterCreation = vi.fn()
  const unregister = registerChatHub(chat as unknown as ChatWindow, unregisterCreation)
  onTestFinished(unregister)
  return { page, batches, chat, unregister, unregisterCreation }
}

const ask = (channel: string, payload?: unknown): unknown =>
  Reflect.apply(ipcMain.handlerOf(channel)!, undefined, [{}, payload])

test('a record of another session is refused until the session ends', () => {
  const { batches } = setUp()
  const route = (record: Partial<RoutedChatRecord>) => ask('route-chat-message-to-window', record)
  ipcMain.emit('session-id-ready', {}, 'now')
  expect([{}, { sessionId: 'now' }, { sessionId: 'old' }].map(route)).toEqual([true, true, false])
  expect(batches.add).toHaveBeenCalledTimes(2)
  ipcMain.emit('session-ended', {})
  expect(route({ sessionId: 'old' })).toBe(true)
})

test('the chat ends with a session window that has crashed, but not with that of the room before', () => {
  const { chat } = setUp()
  for (const room of ['kitchen', 'garden']) {
    sessionPages.push(new EventEmitter())
    ipcMain.emit('session-started', {}, room)
  }
  onTestFinished(() => void sessionPages.splice(0))
  sessionPages[0]!.emit('destroyed')
  expect(chat.hide).not.toHaveBeenCalled()
  sessionPages[1]!.emit('destroyed')
  expect([chat.endSession, chat.hide].map(({ mock }) => mock.calls.length)).toEqual([1, 1])
})

test('an injected message needs a page that listens', () => {
  const { page, batches, chat } = setUp()
  const inject = () => ask('inject-chat-message', { senderName: 'Bot', message: 'hi', attachments: [{}] })
  expect(inject()).toEqual({ success: false, error: 'Chat window is still loading. Please try again.' })
  batches.isSubscribed.mockReturnValue(true)
  expect(inject()).toMatchObject({ success: true })
  expect(page.send.mock.calls).toMatchObject([
    ['chat-message-injected', { text: 'hi', attachments: [{ name: 'attachment', type: 'application/octet-stream' }] }],
  ])
  chat.browserWindow = undefined
  expect(inject()).toEqual({ success: false, error: 'No chat window found. Please open the chat window first.' })
  expect(ask('toggle-chat-window')).toEqual({ visible: false, error: 'No chat window' })
})

test('a malformed request is answered with its error', () => {
  const { batches } = setUp()
  batches.isSubscribed.mockReturnValue(true)
  const failure = { success: false, error: expect.stringMatching(/./) }
  expect(ask('inject-chat-message')).toEqual(failure)
  expect(ask('send-file-transfer-batch')).toEqual({ ...failure, processedCount: 0 })
})

test('without a background process nothing counts as sent, and after unregistering nothing is handled', async () => {
  const { unregister, unregisterCreation } = setUp()
  const answers = ['send-file-transfer-data', 'edit-chat-message'].map((channel) => ask(channel, {}))
  expect(await Promise.all(answers)).toEqual([false, false])
  unregister()
  expect(unregisterCreation).toHaveBeenCalled()
  expect([ipcMain.handlerOf('edit-chat-message'), ipcMain.listenerCount('chat-page-subscribed')]).toEqual([
    undefined,
    0,
  ])
})

// @vitest-environment jsdom
import type { OrvelleRecord } from '@orvelle/lib-ipc/contracts/types/rooms.ts'
import { expect, test } from 'vitest'
import { frontend, ownWindow, windowCreation } from '../testing/fakes.ts'
import { useChat } from './chat.ts'
import { useRoom } from './room.ts'

test('the chat window starts hidden on the display in use; the button shows it, which clears the count, and hides it', async () => {
  ownWindow.getZoomFactor.mockResolvedValue(2)
  frontend.getScreenBounds.mockResolvedValue({ x: 1920, y: 360 })
  useRoom().orvelle = { id: 'k', name: 'Kitchen' } as OrvelleRecord
  const chat = useChat()
  await chat.initializeChatWindow()
  chat.chatUnreadCount = 3
  await chat.createChatWindow()
  const [atStart, onClick] = windowCreation.createWindow.mock.calls.map(([, options]) => options)
  expect(atStart).toEqual({ ...onClick, showOnCreate: false })
  expect(onClick).not.toHaveProperty('showOnCreate')
  expect(onClick).toMatchObject({
    bounds: { x: 2120, y: 460, width: 1024, height: 1256 },
    queryParams: { room: 'Kitchen', orvelleId: 'k' },
  })
  expect(chat.$state).toMatchObject({ isChatWindowOpen: true, chatUnreadCount: 0 })

  await chat.createChatWindow()
  expect(windowCreation.hideChatWindow).toHaveBeenCalledOnce()
  expect(chat.isChatWindowOpen).toBe(false)
})

test('a user who opens the chat before it was to open hidden keeps it, with the room of this session', async () => {
  useRoom().orvelle = { id: 'k', name: 'Kitchen' } as OrvelleRecord
  const chat = useChat()
  await chat.createChatWindow()
  await chat.initializeChatWindow() // A second request would hide the window.
  expect(windowCreation.createWindow).toHaveBeenCalledOnce()
})

test('more clicks while the chat opens do not hide it again', async () => {
  useRoom().orvelle = { id: 'k', name: 'Kitchen' } as OrvelleRecord
  const chat = useChat()
  await Promise.all([chat.createChatWindow(), chat.createChatWindow()])
  expect(windowCreation.createWindow).toHaveBeenCalledOnce()
  expect(chat.isChatWindowOpen).toBe(true)
})

import { EventEmitter } from 'node:events'
import type { RoutedChatRecord } from '@orvelle/lib-ipc/contracts/types/chat.ts'
import type { WebContents } from '@orvelle/shell/electron.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { ChatBatches } from './chat-batches.ts'

const record = (messageId: string) => ({ messageId }) as RoutedChatRecord

function chatPage(orvelleId: string) {
  const received: string[][] = []
  const page = Object.assign(new EventEmitter(), {
    isCrashed: () => false,
    getURL: () => `http://orvelle.localhost/proc-chat/index.html?orvelleId=${orvelleId}`,
    send: (_channel: string, batch: RoutedChatRecord[]) => received.push(batch.map(({ messageId }) => messageId)),
  })
  return { page: page as unknown as WebContents, received }
}

const events = { onDelivered: vi.fn(), onMissingPage: vi.fn() }
beforeEach(() => {
  vi.useFakeTimers()
  vi.resetAllMocks()
})

test('records that arrive within a second are delivered together, in order', () => {
  const batches = new ChatBatches(events)
  const { page, received } = chatPage('a')
  batches.pageSubscribed(page)
  vi.advanceTimersByTime(1000)

  for (const [id, restMs] of [
    ['1', 400],
    ['2', 500],
    ['3', 200],
    ['4', 1000],
  ] as const) {
    batches.add(record(id))
    vi.advanceTimersByTime(restMs)
  }
  expect(received).toEqual([['1', '2', '3'], ['4']])
})

test('records ask for a page and wait until it subscribes, also after a reload', () => {
  const batches = new ChatBatches(events)
  const { page, received } = chatPage('a')
  batches.add(record('1'))
  vi.advanceTimersByTime(5000)
  expect(events.onMissingPage).toHaveBeenCalledOnce()
  batches.add(record('2'))
  batches.pageSubscribed(page)
  vi.advanceTimersByTime(1000)
  expect(received).toEqual([['1', '2']])

  page.emit('did-start-loading')
  batches.add(record('3'))
  vi.advanceTimersByTime(5000)
  expect(received).toEqual([['1', '2']])
  batches.pageSubscribed(page)
  vi.advanceTimersByTime(1000)
  expect(received).toEqual([['1', '2'], ['3']])
})

test('the records of a room never reach the chat of another one', () => {
  const batches = new ChatBatches(events)
  const [old, next] = [chatPage('old'), chatPage('next')]
  batches.enterRoom('old')
  batches.pageSubscribed(old.page)
  batches.add(record('from the old room'))

  batches.enterRoom('next')
  batches.add(record('from the next room'))
  vi.advanceTimersByTime(1000)
  batches.pageSubscribed(next.page)
  vi.advanceTimersByTime(1000)
  expect([old.received, next.received]).toEqual([[], [['from the next room']]])
})

test('a flush delivers the last records at once, and leaves none for a later page', () => {
  const batches = new ChatBatches(events)
  const { page, received } = chatPage('a')
  batches.add(record('unheard'))
  batches.flush()
  batches.pageSubscribed(page)
  batches.add(record('last'))
  batches.flush()
  expect(received).toEqual([['last']])
})

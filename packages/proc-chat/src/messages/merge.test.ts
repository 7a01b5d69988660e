import { expect, test } from 'vitest'
import { attachment, message, record } from '../testing/samples.ts'
import { messageWithFile, withTexts } from './merge.ts'
import type { Message } from './message.ts'
import { readRecord } from './read-record.ts'

const take = (messages: Message[], ...records: unknown[]) =>
  withTexts(
    messages,
    records.map(readRecord).filter((item) => item?.kind === 'text'),
    's',
  )
const announcing = (...attachments: unknown[]) => `[ATTACHMENT-META:${JSON.stringify(attachments)}]`
const fromAnn = { messageId: 'm', senderId: 'ann', senderName: 'Ann' }

test.each([
  record(5, 'hi'),
  record('m', 'hi', { message: 5 }),
  record('m', { type: 'chat-text', text: 5 }),
  record('m', { type: 'chat-text', text: 'hi', id: 5 }),
  record('m', { type: 'chat-edit', originalMessageId: 'm', newText: {} }),
  record('m', { type: 'chat-delete', originalMessageId: 5 }),
  record('m', { event: 'FILE_TRANSFER_CHUNK' }),
  null,
])('%j is dropped', (input) => expect(readRecord(input)).toBeUndefined())

test('texts become messages in the order of their times, one for each id', () => {
  const list = take(
    [message('old')],
    record('json', '{"type":"other"}', { nickname: 5, timestamp: 'never' }),
    record(
      'x',
      `[DEVICE-ID:d-1]${JSON.stringify({ type: 'chat-text', id: 'm', text: 'hi', replyToMessageId: 'old' })}`,
      { currentUserId: 'ann' },
    ),
    record('m', 'again', { nickname: 'The boss' }),
    record('early', 'early', { timestamp: '2026-07-11T00:00:00Z' }),
  )
  const byId = Object.fromEntries(list.map((each) => [each.id, each]))
  expect(list.map(({ id }) => id).filter((id) => id !== 'json')).toEqual(['early', 'old', 'm'])
  expect(byId.m).toMatchObject({
    text: 'hi',
    sender: 'Ann',
    senderDeviceId: 'd-1',
    sessionId: 's',
    replyToMessage: { text: 'old' },
  })
  expect(byId.json).toMatchObject({ text: '{"type":"other"}', sender: 'ann' })
  expect(Date.now() - Date.parse(byId.json!.timestamp)).toBeLessThan(60_000)
})

test('the echo claims an own message and keeps its files; nobody else can merge then', () => {
  const files = [attachment('1', { filePath: '/1' }), attachment('2', { filePath: '/2' })]
  const echoed = take(
    [message('m', { sender: 'You', attachments: files })],
    record('m', announcing(attachment('1'), attachment('2'))),
  )
  expect(echoed).toMatchObject([{ sender: 'Ann', participantId: 'ann', text: 'm', attachments: files }])
  expect(take(echoed, record('m', announcing(attachment('3')), { participantId: 'eve', nickname: 'Eve' }))).toEqual(
    echoed,
  )
})

test('files of one name find their own places, whether they come before or after the text', () => {
  const text = record('m', `${announcing(attachment('1', { duration: '00:01' }), attachment('2', { size: 2 }))}hi`)
  const withFile = (list: Message[], size: number) => [
    messageWithFile(list, attachment(`f${size}`, { size, filePath: `/${size}` }), fromAnn)!,
  ]
  expect(withFile([], 2)).toMatchObject([{ text: '📎 Shared a file: a.txt', sender: 'Ann' }])
  const expected = [{ text: 'hi', attachments: [{ filePath: '/1', duration: '00:01' }, { filePath: '/2' }] }]
  expect(withFile(take(withFile([], 2), text), 1)).toMatchObject(expected)
  expect(withFile(withFile(take([], text), 2), 1)).toMatchObject(expected)
})

test('a text that is sent again after a new join keeps the file that came before it', () => {
  const file = attachment('f', { filePath: '/f' })
  const list = [messageWithFile([], file, { ...fromAnn, authorId: 'A' })!]
  const again = record('m', announcing(attachment('f')), { participantId: 'ann2', authorId: 'A' })
  expect(take(list, again)).toMatchObject([{ participantId: 'ann2', attachments: [{ filePath: '/f' }] }])
})

test("a file never gets into another member's message", () => {
  const file = attachment('f', { filePath: '/planted' })
  const fromEve = { ...fromAnn, senderId: 'eve' }
  const text = record('m', announcing(attachment('f')))
  expect(messageWithFile(take([], text), file, fromEve)).toMatchObject({ id: 'eve-f', participantId: 'eve' })
  expect(take([messageWithFile([], file, fromEve)!], text)[0]!.attachments).toEqual([attachment('f')])
})

import { expect, test } from 'vitest'
import { attachment, message } from '../testing/samples.ts'
import { readMarkers, withoutStoredMarker, writeMarkers } from './markers.ts'

test('the markers stand before the body in their order, without file paths', () => {
  const replyContext = { senderName: 'Bob', textSnippet: 'hi', timestamp: 't' }
  const attachments = [attachment('1', { isVoiceMessage: false, filePath: '/secret' })]
  expect(writeMarkers(message('m', { text: ' body', replyToMessageId: 'p', replyContext, attachments }))).toBe(
    '[REPLY-META:{"id":"p","senderName":"Bob","textSnippet":"hi","timestamp":"t"}]' +
      '[ATTACHMENT-META:[{"id":"1","name":"a.txt","size":1,"type":"text/plain","isVoiceMessage":false}]] body',
  )
})

test('brackets in a quote or a file name survive the way', () => {
  const replyContext = { senderName: 'Bob', textSnippet: 'a "}]\\', timestamp: '' }
  const attachments = [attachment('1', { name: 'x]].txt' })]
  expect(readMarkers(writeMarkers(message('body', { replyToMessageId: 'p', replyContext, attachments })))).toEqual({
    text: 'body',
    reply: { id: 'p', ...replyContext },
    attachments,
  })
})

test.each(['[REPLY-META:{broken}] a', '[ATTACHMENT-META:[broken]] a', '[REPLY-META:{'])('%s stays as it is', (text) => {
  expect(readMarkers(text)).toEqual({ text })
})

test("a peer's attachment keeps only its known fields of the right type", () => {
  const { attachments } = readMarkers('[ATTACHMENT-META:[{"name":"\u202ea","size":"1","filePath":"/x","url":"u"},7]]')
  expect(attachments).toEqual([{ id: '', name: 'a', size: 0, type: '' }])
})

test("a peer can't announce attachments without end", () => {
  expect(readMarkers(`[ATTACHMENT-META:[${'{},'.repeat(20_000)}{}]]`).attachments).toHaveLength(100)
})

test('a stored marker is removed, and saved files keep their paths', () => {
  const text = `[chat-text] [ATTACHMENT-META:${JSON.stringify([attachment('1'), attachment('2', { name: 'b' })])}] hi`
  const cleaned = withoutStoredMarker(message('m', { text, attachments: [attachment('f', { filePath: '/a' })] }))
  expect(cleaned.text).toBe(' hi')
  expect(cleaned.attachments?.map(({ filePath }) => filePath)).toEqual(['/a', undefined])
})

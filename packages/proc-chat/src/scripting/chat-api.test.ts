// @vitest-environment jsdom
import { Scope } from '@orvelle/lib-base/scope.ts'
import { expect, onTestFinished, test } from 'vitest'
import { onPageEvent } from '../page-events.ts'
import { ChatApi } from './chat-api.ts'

function setUp() {
  const scope = new Scope()
  onTestFinished(() => scope.end())
  const seen: unknown[] = []
  onPageEvent(scope, 'chatMessageInjected', (message) => seen.push(message))
  onPageEvent(scope, 'chatMessageShared', ({ message }) => seen.push(message))
  return { seen, api: new ChatApi({ saveMessage: async ({ text }) => void seen.push(`saved ${text}`) }) }
}

const url = 'https://a.example/files/a.png'
const preview = (length: number) => ({ url, previewDataURL: `data:image/png;base64,${'A'.repeat(length)}` })

test.each<[Parameters<ChatApi['chat_inject_message']>, string]>([
  [[5, 'hi'], 'senderName is required and must be a string'],
  [['x'.repeat(101), 'hi'], 'senderName too long (max 100 characters)'],
  [['Ann', 'x'.repeat(50_001)], 'message too long (max 50,000 characters)'],
  [['Ann', 'hi', Array.from({ length: 11 })], 'Too many attachments. Maximum 10 allowed.'],
  [['Ann', 'hi', [{ url }, {}]], 'Attachment 2 ("unnamed"): URL is required and must be a string'],
  [['Ann', 'hi', [{ url: 'a.png' }]], 'Attachment 1 ("unnamed"): Invalid URL format'],
  [
    ['Ann', 'hi', [{ url: 'ftp://a/b', name: 'b' }]],
    'Attachment 1 ("b"): Protocol "ftp:" not allowed. Allowed: http:, https:, file:, data:',
  ],
  [['Ann', 'hi', [preview(136_535)]], 'Attachment 1 preview too large (102401.25 bytes, max 102400)'],
  [['Ann', 'hi', Array(6).fill(preview(136_532))], 'Total preview size too large (614394 bytes). Max 512000 bytes.'],
])('injection %# is refused', async (args, error) => {
  const { api, seen } = setUp()
  expect(await api.chat_inject_message(...args)).toEqual({ success: false, error })
  expect(seen).toEqual([])
})

test('an injected attachment is named after its address', async () => {
  const { api, seen } = setUp()
  await api.chat_inject_message('Ann', 'hi', [{ url }, { url: 'https://a.example/' }])
  expect(seen).toMatchObject([{ attachments: [{ name: 'a.png', size: 0 }, { name: 'attachment' }] }])
})

test('shares are stored and shown one after the other, unless they are cleared or invalid', async () => {
  const { api, seen } = setUp()
  await Promise.all([api.chatShareMessage('a'), api.chatShareMessage({ text: 'b' }, { sender: 'Bob' })])
  expect(seen).toMatchObject(['saved a', { sender: 'You' }, 'saved b', { sender: 'Bob' }])

  const shares = [api.chatShareMessage('c'), api.chatShareMessage('d')]
  expect(api.getQueueStatus()).toEqual({ queueLength: 1, isProcessing: true })
  api.clearQueue()
  expect(await Promise.all(shares)).toMatchObject([{ success: true }, { success: false }])
  expect(await api.handleJitsiMessage({ type: 'system' })).toEqual({ success: true, processed: false })
  expect(await api.handleJitsiMessage({ type: 'chat', text: 'x' })).toMatchObject({
    error: 'Message sender cannot be empty',
  })
})

import { expect, test } from 'vitest'
import { message } from '../testing/samples.ts'
import { sessionDividerIndex } from './dividers.ts'

test.each([
  [['now', 'old', 'now', 'now'], 'now', 2],
  [['now'], 'now', -1],
  [['now', 'old'], 'now', -1],
  [['old', 'pending-r'], 'pending-r', -1],
])('the sessions %j are divided for "%s" at %i', (sessions, current, index) => {
  const messages = sessions.map((sessionId) => message('m', { sessionId }))
  expect(sessionDividerIndex(messages, current)).toBe(index)
})

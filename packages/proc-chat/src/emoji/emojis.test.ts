import { expect, test } from 'vitest'
import { filterEmojis } from './emojis.ts'

test.each(Object.entries({ ' ': 107, face: 102, cat: 10, poo: 3, Happy: 13, smile: 10, '🤖': 1, 30: 0 }))(
  '"%s" finds %i emojis',
  (query, count) => expect(filterEmojis(query)).toHaveLength(count),
)

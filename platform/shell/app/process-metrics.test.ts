import { expect, test } from 'vitest'
import { familyOf } from './process-metrics.ts'

test('a family includes descendants with lower ids than their parents', () => {
  const processes = [
    { id: 2, parent: 9 },
    { id: 3, parent: 1 },
    { id: 8, parent: 1 },
    { id: 9, parent: 8 },
  ]
  expect(familyOf(8, processes).map(({ id }) => id)).toEqual([8, 9, 2])
})

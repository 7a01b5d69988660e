import { expect, test } from 'vitest'
import { applyDocChanges } from './apply-doc-changes.ts'

type Changes = Parameters<typeof applyDocChanges<string, string>>[1]
const change = (type: string, id: string, oldIndex: number, newIndex: number) =>
  ({ type, oldIndex, newIndex, doc: { id } }) as unknown as Changes[number]

test('changes apply in order, each with indexes that reflect the earlier ones', () => {
  const changes = [change('removed', 'a', 0, -1), change('added', 'd', -1, 0), change('modified', 'C', 2, 1)]
  expect(applyDocChanges(['a', 'b', 'c'], changes, ({ id }) => id)).toEqual(['d', 'C', 'b'])
})

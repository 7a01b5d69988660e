import { expect, test } from 'vitest'
import { ref } from 'vue'
import { useSteadyOrder } from './use-steady-order.ts'

test('a list keeps its order while the pointer is over it, and what is new comes at the end', () => {
  const sorted = ref<string[]>([])
  const { items, hover } = useSteadyOrder(
    () => sorted.value.map((name) => ({ name })),
    ({ name }) => name,
  )
  const list = (...names: string[]) => {
    sorted.value = names
    return items.value.map(({ name }) => name).join()
  }
  list('ann', 'bob', 'cid')
  hover.onPointerenter()
  expect(list('cid', 'bob', 'ann')).toBe('ann,bob,cid')
  expect(list('cid', 'ann')).toBe('ann,cid')
  expect(list('dan', 'cid', 'ann')).toBe('ann,cid,dan')
  expect(list('dan', 'eve', 'cid', 'ann')).toBe('ann,cid,dan,eve')
  hover.onPointerleave()
  expect(list('dan', 'cid', 'ann')).toBe('dan,cid,ann')
})

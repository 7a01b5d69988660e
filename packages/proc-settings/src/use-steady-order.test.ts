import { expect, test } from 'vitest'
import { ref } from 'vue'
import { useSteadyOrder } from './use-steady-order.ts'

test('a list keeps its order while the pointer is over it, unless something is new', () => {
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
  expect(list('dan', 'cid', 'ann')).toBe('dan,cid,ann')
  expect(list('ann', 'cid', 'dan')).toBe('dan,cid,ann')
  hover.onPointerleave()
  expect(list('ann', 'cid', 'dan')).toBe('ann,cid,dan')
})

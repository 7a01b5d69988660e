import { expect, test } from 'vitest'
import { ref } from 'vue'
import { useSteadyOrder } from './use-steady-order.ts'

test('a list keeps its order while the pointer is over it', () => {
  const sorted = ref(['ann', 'bob', 'cid'])
  const { items, hover } = useSteadyOrder(
    () => sorted.value.map((name) => ({ name })),
    ({ name }) => name,
  )
  const listed = () => items.value.map(({ name }) => name)
  hover.onPointerenter()
  sorted.value = ['dan', 'cid', 'bob', 'ann']
  expect(listed()).toEqual(['ann', 'bob', 'cid', 'dan'])
  sorted.value = ['dan', 'cid', 'ann']
  expect(listed()).toEqual(['ann', 'cid', 'dan'])
  hover.onPointerleave()
  expect(listed()).toEqual(['dan', 'cid', 'ann'])
})

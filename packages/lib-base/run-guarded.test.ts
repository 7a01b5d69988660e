import { expect, test, vi } from 'vitest'
import { runGuarded } from './run-guarded.ts'

test('a guarded call that throws logs the error and returns undefined', () => {
  const print = vi.spyOn(console, 'error').mockReturnValue()
  const divide = (a: bigint, b: bigint) => a / b
  expect(runGuarded('divide', divide, 6n, 2n)).toBe(3n)
  expect(runGuarded('divide', divide, 1n, 0n)).toBeUndefined()
  expect(print).toHaveBeenCalledExactlyOnceWith('divide', expect.any(RangeError))
})

import { afterEach } from 'vitest'
import { expectErrors, takeUnexpectedErrors } from './logged-errors.ts'

afterEach(() => {
  // The product reports these two delays as errors and carries on. Only an overloaded machine causes them.
  expectErrors('getWindowVisibleData took longer', /Taking longer than \d+ms to join session/)
  const errors = takeUnexpectedErrors()
  if (errors.length > 0) throw new Error(`Errors were logged that no expectErrors() names:\n${errors.join('\n')}`)
})

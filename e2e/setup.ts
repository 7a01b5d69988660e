import { afterEach } from 'vitest'
import { takeUnexpectedErrors } from './logged-errors.ts'

afterEach(() => {
  const errors = takeUnexpectedErrors()
  if (errors.length > 0) throw new Error(`Errors were logged that no expectErrors() names:\n${errors.join('\n')}`)
})

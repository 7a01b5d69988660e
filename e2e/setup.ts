import { afterEach } from 'vitest'
import { expectErrors, takeUnexpectedErrors } from './logged-errors.ts'

afterEach(() => {
  // The window list is late on a busy machine, and the last one is used meanwhile.
  expectErrors('getWindowVisibleData took longer')
  // So is a join, which goes on all the same.
  expectErrors(/Taking longer than \d+ms to join session/)
  // The conference library reports a negotiation that either member's leave has cut short.
  expectErrors(/backend\.ljm\].*(session=P2P.*"session-initiate" error|active task failed!|The queue has been cleared)/)
  const errors = takeUnexpectedErrors()
  if (errors.length > 0) throw new Error(`Errors were logged that no expectErrors() names:\n${errors.join('\n')}`)
})

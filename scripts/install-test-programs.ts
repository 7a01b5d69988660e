import { withCheckoutLock } from './checkout-lock.mjs'
import { installPrograms } from './install.mjs'

/** Runs before the tests that start programs, so that none of them waits for one that is missing. */
export const setup = () => withCheckoutLock(() => installPrograms('test'))

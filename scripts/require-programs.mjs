import { missingPackages } from './install.mjs'

/** Runs before any test, so that a missing program is named at once and no test times out waiting for it. */
export function setup() {
  const missing = missingPackages('test')
  if (missing.length > 0) throw new Error(`The tests need ${missing.join(', ')}. "npm test" installs what is missing.`)
}

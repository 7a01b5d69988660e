import { buildPages } from '../scripts/build-pages.ts'

/** Runs before any test, so that a single file can be run right after a change. */
export const setup = buildPages

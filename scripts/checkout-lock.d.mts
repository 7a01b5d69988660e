/** Runs the work while no other process installs or builds in this checkout. */
export function withCheckoutLock(work: () => unknown): Promise<void>

import type { Scope } from '@orvelle/lib-base/scope.ts'

/** For a last message from a closing window. Neither event alone is sure to get it out, so `run` may be called twice. */
export function onPageHidden({ signal }: Scope, run: () => void): void {
  document.addEventListener('visibilitychange', () => document.hidden && run(), { signal })
  window.addEventListener('pagehide', run, { signal })
}

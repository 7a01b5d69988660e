import type { Scope } from '@orvelle/lib-base/scope.ts'
import { useScope } from '@orvelle/lib-components/use-scope.ts'

/** A scope that ends with the calling component, or earlier when the window closes. */
export function usePageScope(): Scope {
  const scope = useScope()
  addEventListener('beforeunload', () => scope.end(), { signal: scope.signal })
  return scope
}

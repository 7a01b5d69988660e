import { Scope } from '@orvelle/lib-base/scope.ts'
import { onScopeDispose } from 'vue'

/** A scope that ends with the calling component. */
export function useScope(): Scope {
  const scope = new Scope()
  onScopeDispose(() => scope.end())
  return scope
}

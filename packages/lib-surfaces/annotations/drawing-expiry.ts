import type { Emits } from '@orvelle/lib-base/emitter.ts'
import type { Scope, End } from '@orvelle/lib-base/scope.ts'
import type { AnnotationEvents } from './annotation-store.ts'

/** An author's strokes are deleted together, this long after the author last drew. */
export const drawingLifetimeMs = 7000

/** Calls back whenever an author has drawn nothing for `idleMs`. */
export function whenAuthorIdle(
  scope: Scope,
  store: Emits<AnnotationEvents>,
  idleMs: number,
  callback: (authorId: string) => void,
): void {
  const timers = new Map<string, End>()
  scope.on(store, 'change', ({ payload: { authorId } }) => {
    timers.get(authorId)?.()
    const cancel = scope.after(idleMs, () => {
      timers.delete(authorId)
      callback(authorId)
    })
    timers.set(authorId, cancel)
  })
}

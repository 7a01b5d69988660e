/**
 * Runs the operation that a window requests, if it is one of `operations`. A synchronous request blocks its window, so
 * this always replies.
 */
export function handleWindowRequest<Target extends object>(
  event: { returnValue?: unknown },
  target: Target,
  operations: readonly (keyof Target & string)[],
  operation: unknown,
  args: unknown[],
): void {
  let result: unknown
  try {
    const known = operations.find((name) => name === operation)
    if (known) result = Reflect.apply(target[known] as () => unknown, target, args)
  } catch (error) {
    console.error('[orvelle-ipc]', error)
  }
  event.returnValue = result
}

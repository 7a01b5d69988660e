/**
 * Says why a request has failed. `fetch` itself says only that it has, and a refused connection has no message at all.
 */
export function reasonOfFailedFetch(error: unknown): string {
  const { message } = ((error as Error).cause ?? error) as Error
  return message || 'it refuses the connection'
}

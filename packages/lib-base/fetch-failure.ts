/** Says why a request has failed: `fetch` itself doesn't, and a refused connection may have no message at all. */
export function reasonOfFailedFetch(error: unknown): string {
  const { message } = ((error as Error).cause ?? error) as Error
  return message || 'it refuses the connection'
}

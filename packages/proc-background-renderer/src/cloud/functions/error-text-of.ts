/** Extracts the error message from a body that is plain text, or JSON with a string in `error`. */
export function errorTextOf(body: string): string {
  try {
    const { error } = JSON.parse(body) as { error?: unknown }
    return typeof error === 'string' ? error : body
  } catch {
    return body // not JSON
  }
}

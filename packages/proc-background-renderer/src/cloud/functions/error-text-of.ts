/** What went wrong, from a body that is a text or JSON with a text in `error`. */
export function errorTextOf(body: string): string {
  try {
    const { error } = JSON.parse(body) as { error?: unknown }
    return typeof error === 'string' ? error : body
  } catch {
    return body // a plain text
  }
}

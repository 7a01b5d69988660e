/** Returns a generator of element ids with the prefix and a number, counted from 1 within the page. */
export function numberedIds(prefix: string): () => string {
  let last = 0
  return () => `${prefix}${++last}`
}

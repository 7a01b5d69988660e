/** Makes element ids that end in a number of their own, counted from 1 within the page. */
export function numberedIds(prefix: string): () => string {
  let last = 0
  return () => `${prefix}${++last}`
}

/** Returns undefined for a string that is not JSON. The caller checks the value with a schema. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

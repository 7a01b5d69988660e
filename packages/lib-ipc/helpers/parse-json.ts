/** Returns undefined for a text that is no JSON. The caller checks the value with a schema. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

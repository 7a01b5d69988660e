/** Escapes a string for use in HTML, including quoted attributes. */
export const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`)

/** "Ann's", but "James'". */
export function possessive(name: string): string {
  return name.endsWith('s') ? `${name}'` : `${name}'s`
}

/** The prefix, the time in milliseconds and up to nine random letters and digits, such as "file_1700000000000_k3x". */
export const timedId = (prefix: string, separator: '-' | '_' = '-'): string =>
  [prefix, Date.now(), Math.random().toString(36).slice(2, 11)].join(separator)

/** Returns undefined for a string that is not JSON. The caller checks the value with a schema. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

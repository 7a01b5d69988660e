/**
 * The key's name. On layouts without Latin letters, such as Greek and Cyrillic ones, it is the letter that is at that place
 * on others, as programs take it for a shortcut.
 */
export function latinKey({ key, code }: { key: string; code: string }): string {
  return /^[ -~]/.test(key) ? key : code.replace(/^Key/, '')
}

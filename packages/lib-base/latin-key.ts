/**
 * The key's name. On layouts without Latin letters, such as Greek and Cyrillic ones, it is the letter that is at that place
 * on others, as programs take it for a shortcut.
 */
export function latinKey({ key, code }: { key: string; code: string }): string {
  const letter = /^(?!\p{Script=Latin})\p{L}/u.test(key) && /^Key(.)$/.exec(code)?.[1]
  if (!letter) return key
  return key === key.toLowerCase() ? letter.toLowerCase() : letter
}

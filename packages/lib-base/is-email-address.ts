const word = String.raw`[^\s@.,:;<>()[\]\\"]+`
const label = String.raw`[\p{L}\p{N}](?:[\p{L}\p{M}\p{N}-]*[\p{L}\p{M}\p{N}])?`
const pattern = new RegExp(String.raw`^${word}(?:\.${word})*@(?:${label}\.)+${label}$`, 'u')
const longestAddress = 254

/** Whether the string, untrimmed, has the form of a single e-mail address. */
export function isEmailAddress(text: string): boolean {
  return text.length <= longestAddress && pattern.test(text)
}

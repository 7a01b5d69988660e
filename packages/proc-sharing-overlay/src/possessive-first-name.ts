/** What the session window passes for a sharer without a name. */
const noName = 'this'

export function possessiveFirstName(userName: string | null): string | undefined {
  const [firstName] = userName?.split(' ') ?? []
  if (!firstName || userName === noName) return undefined
  return /s$/i.test(firstName) ? `${firstName}'` : `${firstName}'s`
}

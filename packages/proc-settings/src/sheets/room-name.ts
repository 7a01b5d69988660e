const shortestName = 3
const longestName = 100

export const tooLongError = (name: string) =>
  name.length > longestName ? `Oops - The name should not have more than ${longestName} characters` : ''

export const nameError = (name: string) =>
  name.length < shortestName ? `The name should have at least ${shortestName} characters` : tooLongError(name)

/** "Mara's Orvelle", then "Mara's second Orvelle" and so on: the first name that no room has yet. */
export function suggestName(firstName: string, taken: string[]): string {
  const owner = firstName ? `${firstName}'s` : 'My'
  const ordinals = ['', 'second ', 'third ', 'fourth ', 'fifth ']
  for (let number = 1; ; number++) {
    const ordinal = ordinals[number - 1]
    const name = ordinal === undefined ? `${owner} Orvelle ${number}` : `${owner} ${ordinal}Orvelle`
    if (!taken.includes(name)) return name
  }
}

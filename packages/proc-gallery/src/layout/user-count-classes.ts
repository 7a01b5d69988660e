const numerals = ['', 'one', 'two', 'three', 'four']

const users = (count: number) => (count === 1 ? 'one-user' : `${numerals[count]}-users`)

/** The classes that describe the grid's population: how many users there are, and how many end up in a last row. */
export function userCountClasses(count: number): string[] {
  if (count <= 2) return [users(count)]
  const lastRows = [2, 3, 4]
    .filter((columns) => count >= columns && count % columns > 0)
    .map((columns) => `${numerals[columns]}-column-last-row-${users(count % columns)}`)
  return count > 3 ? ['four-or-more-users', ...lastRows] : lastRows
}

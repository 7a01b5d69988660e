/** An emoji is one character for readers, but several for JavaScript. */
const characters = new Intl.Segmenter()

const wordsOf = (name: string) =>
  name
    .split(' ')
    .map((word) => word.trim())
    .filter(Boolean)

export function firstNameOf({ name }: { name?: string | null }): string {
  if (!name?.includes(' ')) return name ?? ''
  return wordsOf(name)[0] ?? ''
}

/** The first letters of a name's first two words. */
export function initialsOf(name?: string | null): string {
  return wordsOf(name ?? '')
    .slice(0, 2)
    .map((word) => characters.segment(word).containing(0)!.segment.toUpperCase())
    .join('')
}

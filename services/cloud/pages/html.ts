/** A string of trusted markup. */
export class Html {
  readonly text: string

  constructor(text: string) {
    this.text = text
  }
}

type Part = string | Html | Part[] | undefined

/** A template tag that escapes every interpolated value that isn't `Html`. */
export const html = (texts: TemplateStringsArray, ...parts: Part[]): Html =>
  new Html(texts.map((text, place) => text + toMarkup(parts[place])).join(''))

function toMarkup(part: Part): string {
  if (Array.isArray(part)) return part.map(toMarkup).join('')
  if (part instanceof Html) return part.text
  return (part ?? '').replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`)
}

/** Text that is markup already. */
export class Html {
  readonly text: string

  constructor(text: string) {
    this.text = text
  }
}

type Part = string | Html | Part[] | undefined

/** Makes markup; everything put in that isn't markup itself is escaped. */
export const html = (texts: TemplateStringsArray, ...parts: Part[]): Html =>
  new Html(texts.map((text, place) => text + toMarkup(parts[place])).join(''))

function toMarkup(part: Part): string {
  if (Array.isArray(part)) return part.map(toMarkup).join('')
  if (part instanceof Html) return part.text
  return (part ?? '').replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`)
}

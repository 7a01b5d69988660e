/** A second click comes within this time. */
const doubleClickMs = 1000

/** A double click sends a form twice, and the browser shows only the second answer. So both get that of the first. */
export class RepeatedForms<Answer> {
  readonly #answers = new Map<string, Promise<Answer>>()

  answer(form: string, act: () => Promise<Answer>): Promise<Answer> {
    const known = this.#answers.get(form)
    if (known) return known
    const answer = act()
    this.#answers.set(form, answer)
    setTimeout(() => this.#answers.delete(form), doubleClickMs).unref()
    return answer
  }
}

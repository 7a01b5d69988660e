import type { InputRoutes } from './input-routes.ts'
import { type SharedArea, takesKeys } from './shared-area.ts'

/**
 * In a shared part of the screen, keys go to the window with the focus. But once the user has turned to another one,
 * each member goes on in the window where they were.
 */
export class Workplaces {
  readonly #routes: InputRoutes
  readonly #windows = new Map<string, number>()
  /** Who has used the keyboard or a button last, if it was a member. */
  #lastMember?: string
  /** How often the user has used the keyboard or a button. */
  #userActs = 0

  constructor(routes: InputRoutes) {
    this.#routes = routes
  }

  get userActs(): number {
    return this.#userActs
  }

  /** Call when a member can click or type there, with the user's acts before that was found out. */
  enter(member: string, window: number, userActs: number): void {
    this.#windows.set(member, window)
    if (userActs === this.#userActs) this.#lastMember = member
  }

  noteUser(): void {
    this.#lastMember = undefined
    this.#userActs++
  }

  clear(): void {
    this.#windows.clear()
  }

  /** The window that gets the member's keys; undefined if none may. */
  async find(member: string, area: SharedArea): Promise<number | undefined> {
    const focused = await this.#routes.findFocused()
    const own = this.#windows.get(member)
    const windows = this.#lastMember === member ? [focused, own] : [own, focused]
    for (const window of windows) {
      if (window !== undefined && (await this.#takesKeys(window, area, window === own))) return window
    }
    return undefined
  }

  async #takesKeys(id: number, area: SharedArea, isChosen: boolean): Promise<boolean> {
    const window = await this.#routes.describe(id).catch(() => undefined)
    if (!window) return false
    return takesKeys(area, { ...window, isChosen, isSeen: await this.#routes.isSeenIn(window, area.bounds) })
  }
}

import { DelegatingEventEmitter } from '@orvelle/lib-base/emitter.ts'
import type { OrvelleRecord, RoomPlaceholder } from '@orvelle/lib-ipc/contracts/types/rooms.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { byLastUse } from './by-last-use.ts'

const logger = rootLogger.namespace('orvelles')

export type RoomEntry = OrvelleRecord | RoomPlaceholder

/** The minimum time that a placeholder is shown, so that the user sees it. */
const placeholderMs = 1000

const isRoom = (entry: RoomEntry): entry is OrvelleRecord => !('isPlaceholder' in entry)

/** The user's rooms and the placeholders of pending changes, most recently used first. */
export class OrvelleCollectionModel extends DelegatingEventEmitter<{ change: [] }> {
  #orvelles: RoomEntry[] = []
  /** The sorted list: cleared by each change and recomputed on demand. */
  #ordered?: RoomEntry[]
  #mostRecentOrvelles: Record<string, string> = {}
  #placeholderAdded?: number
  /** A list that arrived before a placeholder's minimum time was over. */
  #orvellesForLater?: RoomEntry[]
  #updateInProgress?: ReturnType<typeof setTimeout>
  /** The rooms that placeholders currently replace. */
  #replaced = new Map<string, RoomEntry>()

  orvelles(): RoomEntry[] {
    return (this.#ordered ??= byLastUse(this.#orvelles, this.#mostRecentOrvelles))
  }

  realOrvelles(): OrvelleRecord[] {
    return this.orvelles().filter(isRoom)
  }

  clear(): void {
    logger.info('Clearing orvelles')
    clearTimeout(this.#updateInProgress)
    this.#orvellesForLater = this.#placeholderAdded = undefined
    this.updateOrvelles([])
  }

  updateOrvelles(orvelles: RoomEntry[]): void {
    const msSincePlaceholderShown = performance.now() - (this.#placeholderAdded ?? -Infinity)
    if (msSincePlaceholderShown < placeholderMs) {
      this.#placeholderAdded = undefined
      const details = { msSincePlaceholderShown }
      logger.info('Placeholder was recently displayed. Delaying orvelle update.', details)
      this.#orvellesForLater = orvelles
      clearTimeout(this.#updateInProgress)
      this.#updateInProgress = setTimeout(() => this.#applyHeld(), placeholderMs - msSincePlaceholderShown)
    } else if (this.#orvellesForLater) {
      const numOrvelles = orvelles.length
      logger.info('New orvelles for update later. Merging update into orvellesForLater.', { numOrvelles })
      const held = new Set(this.#orvellesForLater.map(({ id }) => id))
      this.#orvellesForLater = [...this.#orvellesForLater, ...orvelles.filter(({ id }) => !held.has(id))]
    } else {
      this.#replaced.clear()
      this.#orvelles = orvelles
      this.#changed()
    }
  }

  setMostRecentlyUsedOrvelles(times: Record<string, string>): void {
    this.#mostRecentOrvelles = times
    this.#changed()
  }

  /** Returns all room ids with the time of their last use. */
  getMostRecentlyUsedOrvelle(): Record<string, string> {
    return this.#mostRecentOrvelles
  }

  setMostRecentlyUsedOrvelle(id: string, time = new Date()): void {
    this.#mostRecentOrvelles[id] = time.toISOString()
    this.#changed()
  }

  forgetMostRecentlyUsedOrvelle(id: string): void {
    Reflect.deleteProperty(this.#mostRecentOrvelles, id)
    this.#changed()
  }

  /** The placeholder replaces the room with the same id until the cloud's next list or `removePlaceholders`. */
  addPlaceholder(
    id: string,
    name: string,
    state: RoomPlaceholder['state'],
    createdAt = new Date().toISOString(),
  ): RoomPlaceholder {
    const placeholder: RoomPlaceholder = { isPlaceholder: true, createdAt, name, id, state }
    const place = this.#orvelles.findIndex((entry) => entry.id === id)
    const replaced = this.#orvelles[place]
    if (replaced && isRoom(replaced)) this.#replaced.set(id, replaced)
    this.#orvelles = replaced ? this.#orvelles.with(place, placeholder) : [placeholder, ...this.#orvelles]
    this.#placeholderAdded = performance.now()
    this.#changed()
    return placeholder
  }

  /** Restores the rooms that placeholders replaced, because the operation on them has failed. */
  removePlaceholders(): void {
    this.#placeholderAdded = undefined
    if (this.#orvellesForLater) this.#replaced.clear() // The pending list is more recent.
    const entries = this.#orvelles.map((entry) => (isRoom(entry) ? entry : this.#replaced.get(entry.id)))
    this.updateOrvelles(entries.filter((entry) => entry !== undefined))
  }

  #applyHeld(): void {
    const held = this.#orvellesForLater
    if (!held) return
    logger.info('Triggering delayed orvelle update', { numOrvelles: held.length })
    this.#orvellesForLater = undefined
    this.updateOrvelles(held)
  }

  #changed(): void {
    this.#ordered = undefined
    this.emit('change')
  }
}

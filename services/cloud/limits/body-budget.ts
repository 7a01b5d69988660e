import { tooMany } from './limits.ts'

/** In bytes. An address may send a few pictures at once. */
export const bodyLimits = { ofAddress: 32 * 1024 * 1024, ofAll: 256 * 1024 * 1024 }

/** The memory for requests that are still arriving. Whoever sends them needn't have an account yet. */
export class BodyBudget {
  #total = 0
  readonly #ofAddress = new Map<string, number>()

  /** Throws if it would be too much. Clients on the server's own machine have no address and no limit. */
  take(address: string | undefined, bytes: number): void {
    if (address === undefined) return
    const held = (this.#ofAddress.get(address) ?? 0) + bytes
    if (held > bodyLimits.ofAddress || this.#total + bytes > bodyLimits.ofAll) throw tooMany()
    this.#ofAddress.set(address, held)
    this.#total += bytes
  }

  release(address: string | undefined, bytes: number): void {
    if (address === undefined) return
    const held = this.#ofAddress.get(address)! - bytes
    if (held > 0) this.#ofAddress.set(address, held)
    else this.#ofAddress.delete(address)
    this.#total -= bytes
  }
}

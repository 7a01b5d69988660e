import { TokenBucket } from './token-bucket.ts'

/** The same rate limit for each of many senders, however often they leave and come back. */
export class TokenBuckets {
  readonly #burst: number
  readonly #perSecond: number
  readonly #buckets = new Map<string, TokenBucket>()

  constructor(burst: number, perSecond: number) {
    this.#burst = burst
    this.#perSecond = perSecond
  }

  /** What a sender has in common for several connections. */
  budgetOf(sender: string): Pick<TokenBucket, 'spend'> {
    return { spend: (amount) => this.of(sender).spend(amount) }
  }

  /** Don't keep it: senders who have been silent for a while get a new one. */
  of(sender: string): TokenBucket {
    const known = this.#buckets.get(sender)
    if (known) return known
    for (const [other, bucket] of this.#buckets) if (bucket.isFull()) this.#buckets.delete(other)
    const bucket = new TokenBucket(this.#burst, this.#perSecond)
    this.#buckets.set(sender, bucket)
    return bucket
  }
}

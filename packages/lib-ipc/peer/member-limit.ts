import { ensureValue } from '@orvelle/lib-base/ensure-value.ts'
import { TokenBucket } from '@orvelle/lib-base/token-bucket.ts'
import { rootLogger } from '../logging/logger.ts'

const logger = rootLogger.namespace('member-limit').oncePerSecond()

/**
 * What one member may send on one route. Two files, a busy terminal and a fast hand come to some 400 messages a second,
 * and nobody writes ten texts a second. After a pause, a busy machine or network hands over several seconds' at once.
 */
const limits = {
  messages: { burst: 3000, perSecond: 500 },
  texts: { burst: 300, perSecond: 10 },
}

/** Drops what a member sends beyond any honest use, before it costs more than this look. */
export class MemberLimit {
  readonly #kind: keyof typeof limits
  readonly #buckets = new Map<string, TokenBucket>()

  constructor(kind: keyof typeof limits) {
    this.#kind = kind
  }

  allows(senderId: string): boolean {
    const { burst, perSecond } = limits[this.#kind]
    const isAllowed = ensureValue(this.#buckets, senderId, () => new TokenBucket(burst, perSecond)).take(1)
    if (!isAllowed) logger.warn(`Dropped ${this.#kind} of a member who sends too many`, { senderId })
    return isAllowed
  }
}

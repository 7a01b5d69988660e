import { TokenBuckets } from '@orvelle/lib-base/token-buckets.ts'
import { rootLogger } from '../logging/logger.ts'

const logger = rootLogger.namespace('member-limit').oncePerSecond()

/**
 * What one member may send on one route. Two files, a busy terminal and a fast hand come to some 400 messages a second,
 * and nobody goes on writing a text every second. After a pause, a busy machine or network hands over several seconds' at
 * once, and a join brings the texts that the conference has kept.
 */
const limits = {
  messages: { burst: 3000, perSecond: 500 },
  texts: { burst: 300, perSecond: 1 },
}
/** A longer message counts as several. The longest text that can be pasted comes in 500 messages of twice this length. */
const charactersPerMessage = 16_000

/** Drops what a member sends beyond any honest use, before it costs more than this look. */
export class MemberLimit {
  readonly #kind: keyof typeof limits
  readonly #buckets: TokenBuckets

  constructor(kind: keyof typeof limits) {
    this.#kind = kind
    this.#buckets = new TokenBuckets(limits[kind].burst, limits[kind].perSecond)
  }

  /** The bridge limits the length of what it passes on, so its messages don't need to tell theirs. */
  allows(senderId: string, length = 0): boolean {
    const isAllowed = this.#buckets.of(senderId).take(1 + length / charactersPerMessage)
    if (!isAllowed) logger.warn(`Dropped ${this.#kind} of a member who sends too many`, { senderId })
    return isAllowed
  }
}

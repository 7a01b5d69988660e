/** A video below this rate is no use to anybody; a receiver that can't take it gets fewer videos. */
const leastVideoRate = 150_000
const unlimitedFrom = 20_000_000

/**
 * What a receiver can take, in bits a second, after another second in which it was sent `sent` and the given share of
 * packets didn't arrive.
 */
export function nextLimit(limit: number, lostShare: number, sent: number): number {
  if (lostShare > 0.1) return Math.max(leastVideoRate, Math.min(limit, sent) * (1 - lostShare / 2))
  if (lostShare > 0.02) return limit
  const raised = limit * 1.1
  return raised > unlimitedFrom ? Infinity : raised
}

export const videosWithin = (limit: number): number => Math.max(1, Math.floor(limit / leastVideoRate))

export interface Receiver {
  limit: number
  /** The owners of the videos that it gets. */
  owners: string[]
}

/**
 * The rate for each sender that is to send less than it could: all get the same stream, so the weakest receiver decides,
 * down to the least useful rate.
 */
export function senderLimits(receivers: Receiver[]): Map<string, number> {
  const limits = new Map<string, number>()
  for (const { limit, owners } of receivers) {
    if (limit === Infinity) continue
    const share = Math.max(leastVideoRate, limit / owners.length)
    for (const owner of owners) limits.set(owner, Math.min(share, limits.get(owner) ?? Infinity))
  }
  return limits
}

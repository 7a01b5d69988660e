/** Which videos a receiver wants, and at what height. Keys are source names or their owners' ids. */
export interface ReceiverConstraints {
  /** The maximum number of videos. */
  lastN: number
  /** The most important ones first. */
  preferred: string[]
  heights: Map<string, number>
  defaultHeight: number
  /** In bits a second. A receiver that names it gets as many videos as fit, if need be with fewer frames. */
  bandwidth?: number | undefined
}

/** More than all members send together. Each choice of videos goes through the names. */
const namesLimit = 1000

export const noConstraints: ReceiverConstraints = {
  lastN: Infinity,
  preferred: [],
  heights: new Map(),
  defaultHeight: Infinity,
}

/** Parses the library's message, which names either sources or, in its older form, their owners. */
export function parseReceiverConstraints(message: Record<string, unknown>): ReceiverConstraints {
  const preferred = ['onStageSources', 'onStageEndpoints', 'selectedSources', 'selectedEndpoints']
  const constraints = isRecord(message.constraints) ? message.constraints : {}
  return {
    lastN: limitOf(message.lastN),
    preferred: preferred.flatMap((key) => namesIn(message[key])),
    heights: new Map(Object.entries(constraints).map(([name, value]) => [name, heightOf(value)])),
    defaultHeight: heightOf(message.defaultConstraints),
    bandwidth: typeof message.assumedBandwidthBps === 'number' ? Math.min(message.assumedBandwidthBps, 1e9) : undefined,
  }
}

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null

const namesIn = (value: unknown): string[] =>
  Array.isArray(value) ? value.slice(0, namesLimit).filter((name): name is string => typeof name === 'string') : []

/** A missing or negative number means that there is no limit. */
const limitOf = (value: unknown): number => (typeof value === 'number' && value >= 0 ? value : Infinity)

const heightOf = (value: unknown): number => limitOf(isRecord(value) ? value.maxHeight : undefined)

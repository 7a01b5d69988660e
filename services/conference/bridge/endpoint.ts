import { type Announced, ssrcsOf } from '../focus/sources.ts'
import type { GuardedSocket } from '../signalling/guarded-socket.ts'
import { nextLimit } from './bandwidth.ts'
import type { MediaLink } from './media-link.ts'
import { MediaStream } from './media-stream.ts'
import { ContinuousNumbers } from './packet-numbers.ts'
import { Reception } from './reception.ts'
import { noConstraints } from './receiver-constraints.ts'
import type { StreamReport } from './rtcp.ts'

/** One member at the bridge: what it sends, what it gets, and how well. */
export class Endpoint {
  readonly id: string
  link: MediaLink | undefined
  channel: GuardedSocket | undefined

  /** What it sends, by SSRC. */
  streams = new Map<number, MediaStream>()
  reception = new Reception()
  loudness = 0
  /** The height that it was last told to send. */
  toldHeight: number | undefined

  constraints = noConstraints
  /** The videos that it gets, with the heights it wants. */
  videos = new Map<string, number>()
  /** What it can take, in bits a second. */
  limit = Infinity
  readonly #numbers = new Map<number, ContinuousNumbers>()
  readonly #reports = new Map<number, StreamReport>()
  #sentBits = 0
  #expected = 0
  #lost = 0
  #levels: number[] = []

  constructor(id: string) {
    this.id = id
  }

  /** Forgets what belonged to the former link. */
  renewLink(link: MediaLink | undefined): void {
    this.link = link
    this.reception = new Reception()
    this.#numbers.clear()
    this.#reports.clear()
    this.limit = Infinity
  }

  setSources(announced: Announced[]): void {
    const repeats = new Map<number, number>()
    const leaders = new Map<number, number>()
    for (const group of announced) {
      if (!('ssrcs' in group)) continue
      const [first, second] = group.ssrcs as [number, number?]
      if (group.semantics === 'FID' && second) repeats.set(second, first)
      for (const ssrc of group.ssrcs) leaders.set(ssrc, first)
    }
    const names = new Map(announced.flatMap((source) => ('ssrcs' in source ? [] : [[source.ssrc, source.name]])))
    const streams = new Map<number, MediaStream>()
    for (const source of announced) {
      if ('ssrcs' in source) continue
      const [ssrc] = ssrcsOf(source) as [number]
      const name = names.get(leaders.get(ssrc) ?? ssrc) ?? source.name ?? `${this.id}-${source.media[0]}0`
      const stream = { ssrc, media: source.media, owner: this, source: name, repeated: repeats.get(ssrc) }
      streams.set(ssrc, this.streams.get(ssrc) ?? new MediaStream(stream))
    }
    for (const ssrc of this.streams.keys()) if (!streams.has(ssrc)) this.reception.forget(ssrc)
    this.streams = streams
  }

  /** How this receiver counts a stream's packets. */
  numbersOf(ssrc: number): ContinuousNumbers {
    let numbers = this.#numbers.get(ssrc)
    if (!numbers) this.#numbers.set(ssrc, (numbers = new ContinuousNumbers()))
    return numbers
  }

  noteSent(bytes: number): void {
    this.#sentBits += 8 * bytes
  }

  /** What it says about the streams that it gets. */
  noteReports(reports: StreamReport[]): void {
    for (const report of reports) {
      if (!this.#numbers.has(report.ssrc)) continue
      const last = this.#reports.get(report.ssrc)
      this.#reports.set(report.ssrc, report)
      if (!last || report.highestNumber < last.highestNumber) continue
      this.#expected += report.highestNumber - last.highestNumber
      this.#lost += Math.max(0, report.lost - last.lost)
    }
  }

  /** Once a second: how much it can take from now on. */
  updateLimit(): void {
    const lostShare = this.#expected > 0 ? Math.min(1, this.#lost / this.#expected) : 0
    this.limit = this.constraints.bandwidth ?? nextLimit(this.limit, lostShare, this.#sentBits)
    this.#sentBits = this.#expected = this.#lost = 0
  }

  noteLevel(level: number): void {
    this.#levels.push(level)
  }

  /** A few times a second; who sends nothing falls silent. */
  updateLoudness(): void {
    const sum = this.#levels.reduce((total, level) => total + level, 0)
    const level = this.#levels.length > 0 ? sum / this.#levels.length : 0
    this.loudness = this.loudness * 0.7 + level * 0.3
    this.#levels = []
  }

  tell(message: Record<string, unknown>): void {
    this.channel?.send(JSON.stringify(message))
  }
}

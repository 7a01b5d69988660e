import type { End, Scope } from '@orvelle/lib-base/scope.ts'
import type { FrameNumbers } from '@orvelle/lib-ipc/contracts/terminal-channels.ts'
import type { PeerMessage } from '@orvelle/lib-ipc/peer/peer-message.ts'
import { sumBy } from 'es-toolkit'
import { logger, logVerbose } from './logger.ts'

type Frame = PeerMessage<'PAIRSHELL_PTY_EVENT'>
export type Output = Pick<Frame, 'data' | 'iframe' | 'size'>

/** In characters. After each round, the guests' answer or a pause must come first. */
const roundLengths = { least: 4000, most: 250_000 }
/** A guest who doesn't answer slows the others down to this. A link of 500 kbit/s carries it for good. */
const leastPerSecond = 50_000
const longestAnswerMs = 1000
/** So much later than usual an answer may come. A voice that shares the link waits as long. */
const toleratedQueueMs = 40

interface PacedOutputDeps {
  uid: string
  broadcast(frame: Frame): void
  /** The endpoint ids of those who are to answer. */
  guests(): string[]
}

interface Question extends FrameNumbers {
  askedAt: number
  /** The guests who have answered. */
  answered: Set<string>
  isLate: boolean
  stopWaiting: End
}

/** Numbers a terminal's output and sends it to the guests, as fast as all of them show it. */
export class PacedOutput {
  readonly #scope: Scope
  readonly #deps: PacedOutputDeps
  readonly #waiting: Output[] = []
  #roundLength = roundLengths.least
  /** In this round. */
  #sentLength = 0
  /** Set between two rounds. */
  #cancelPause?: End
  #question?: Question
  /** The shortest time in which each guest has answered. */
  readonly #usualMs = new Map<string, number>()
  /** How many snapshots have gone out, and how many parts of output since the last one. */
  #generation = 0
  #sequenceNumber = 0

  constructor(scope: Scope, deps: PacedOutputDeps) {
    this.#scope = scope
    this.#deps = deps
  }

  /** In characters. */
  get waitingLength(): number {
    return sumBy(this.#waiting, ({ data }) => data.length)
  }

  add(output: Output): void {
    if (output.iframe) this.clear() // A snapshot shows what came before it.
    this.#waiting.push(output)
    this.#sendOn()
  }

  clear(): void {
    this.#waiting.length = 0
  }

  onShown(guest: string, { generation, sequenceNumber }: FrameNumbers): void {
    const question = this.#question
    if (question?.generation !== generation || question.sequenceNumber !== sequenceNumber) return
    const answerMs = performance.now() - question.askedAt
    const usualMs = Math.min(answerMs, this.#usualMs.get(guest) ?? Infinity)
    this.#usualMs.set(guest, usualMs)
    question.isLate ||= answerMs > usualMs + toleratedQueueMs
    question.answered.add(guest)
    if (this.#deps.guests().every((guest) => question.answered.has(guest))) this.#onAnswered(question)
  }

  #sendOn(): void {
    while (this.#waiting.length > 0 && !this.#cancelPause) {
      const output = this.#waiting.shift()!
      const data = output.data.slice(0, this.#roundLength)
      const rest = output.data.slice(data.length)
      if (rest) this.#waiting.unshift({ ...output, data: rest, iframe: false })
      this.#send({ ...output, data })
    }
  }

  #send(output: Output): void {
    const { uid, broadcast } = this.#deps
    const { data, iframe } = output
    if (iframe) this.#generation++
    this.#sequenceNumber = iframe ? 0 : this.#sequenceNumber + 1
    const numbers = { generation: this.#generation, sequenceNumber: this.#sequenceNumber }
    const context = { length: data.length, uid, ...numbers }
    if (iframe) logger.info('Publishing iFrame', context)
    else logVerbose('Publishing PTY data', context)

    this.#sentLength += data.length
    const endsRound = this.#sentLength >= this.#roundLength
    const asks = endsRound && !this.#question
    if (asks) this.#ask(numbers)
    if (endsRound) {
      const pauseMs = (1000 * this.#sentLength) / leastPerSecond
      this.#cancelPause = this.#scope.after(pauseMs, () => this.#beginRound())
    }
    broadcast({ event: 'PAIRSHELL_PTY_EVENT', uid, ...numbers, ...output, ...(asks && { asks }) })
  }

  #ask(numbers: FrameNumbers): void {
    const stopWaiting = this.#scope.after(longestAnswerMs, () => this.#onAnswered({ isLate: true }))
    const [askedAt, answered] = [performance.now(), new Set<string>()]
    this.#question = { ...numbers, askedAt, answered, isLate: false, stopWaiting }
  }

  #onAnswered({ isLate }: Pick<Question, 'isLate'>): void {
    this.#question?.stopWaiting()
    this.#question = undefined
    if (isLate) this.#roundLength = Math.max(roundLengths.least, this.#roundLength / 2)
    else if (this.#waiting.length > 0) this.#roundLength = Math.min(roundLengths.most, this.#roundLength * 2)
    this.#beginRound()
  }

  #beginRound(): void {
    this.#cancelPause?.()
    this.#cancelPause = undefined
    this.#sentLength = 0
    this.#sendOn()
  }
}

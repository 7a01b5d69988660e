import type { Scope } from '@orvelle/lib-base/scope.ts'
import { SerialTaskQueue } from '@orvelle/lib-base/serial-task-queue.ts'
import { withTimeout } from '@orvelle/lib-base/with-timeout.ts'
import { logger } from '../logger.ts'
import type { Match } from './find-matches.ts'

const limitMs = 2000

/** Runs patterns on a thread of its own: a peer's text can make a regular expression run forever. */
export class Matcher {
  readonly #queue = new SerialTaskQueue()
  readonly #tooSlow = new WeakSet<RegExp>()
  #worker: Worker | undefined

  constructor(scope: Scope) {
    scope.add(() => this.#worker?.terminate())
  }

  /** The matches in each text. A pattern that takes too long finds nothing, from then on. */
  find(texts: string[], pattern: RegExp): Promise<Match[][]> {
    return this.#queue.add(async () => {
      if (this.#tooSlow.has(pattern)) return []
      try {
        const worker = await this.#readyWorker()
        worker.postMessage({ texts, pattern })
        return await withTimeout(nextAnswer<Match[][]>(worker), limitMs)
      } catch (error) {
        logger.warn('The search was stopped', { error: String(error) })
        this.#tooSlow.add(pattern)
        this.#worker?.terminate()
        this.#worker = undefined
        return []
      }
    })
  }

  async #readyWorker(): Promise<Worker> {
    if (!this.#worker) {
      this.#worker = new Worker(new URL('./match-worker.ts', import.meta.url), { type: 'module' })
      await nextAnswer(this.#worker)
    }
    return this.#worker
  }
}

const nextAnswer = <Answer>(worker: Worker) =>
  new Promise<Answer>((resolve, reject) => {
    worker.onmessage = ({ data }: MessageEvent<Answer>) => resolve(data)
    worker.onerror = ({ message }) => reject(new Error(message))
  })

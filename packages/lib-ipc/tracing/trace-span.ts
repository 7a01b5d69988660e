import { rootLogger } from '../logging/logger.ts'
import type { AbortReason } from './abort-reason.ts'
import { ownTracer } from './own-tracer.ts'
import type { SpanPlace } from './tracer.ts'

/** One step of a trace, which starts when it is constructed. Its messages also go to the process's log. */
export class TraceSpan {
  readonly #place: SpanPlace
  readonly #tracer = ownTracer()
  readonly #logger

  constructor(place: SpanPlace) {
    this.#place = place
    this.#logger = rootLogger.namespace(`${place.traceName}-tracer`).withContext({ spanId: place.spanId })
    this.#tracer?.startSpan(place)
  }

  log(msg: string): void {
    this.#logger.info(msg)
    this.#tracer?.log({ ...this.#place, msg })
  }

  warn(msg: string): void {
    this.#logger.warn(msg)
    this.#tracer?.warn({ ...this.#place, msg })
  }

  error(msg: string): void {
    this.#logger.error(msg)
    this.#tracer?.error({ ...this.#place, msg })
  }

  /** Ends the trace as failed; only the first abort of a run is reported. */
  abort(reason: AbortReason, details?: string): void {
    this.#logger.error(`ABORTED. Reason: ${reason}. ${details ?? ''}`)
    this.#tracer?.abort({ ...this.#place, reason, details })
  }

  startSpan(spanId: string): TraceSpan {
    this.#logger.info(`START: ${spanId}`)
    return new TraceSpan({ traceName: this.#place.traceName, spanId, parentSpanId: this.#place.spanId })
  }

  finishSpan(): void {
    this.#logger.info(`FINISH: ${this.#place.spanId}`)
    this.#tracer?.finishSpan(this.#place)
  }
}

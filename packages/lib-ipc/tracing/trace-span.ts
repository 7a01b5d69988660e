import { rootLogger } from '../logging/logger.ts'
import type { AbortReason } from './abort-reason.ts'
import { ownTracer } from './own-tracer.ts'
import type { SpanRef } from './tracer.ts'

/** One step of a trace, which starts when it is constructed. Its messages also go to the process's log. */
export class TraceSpan {
  readonly #ref: SpanRef
  readonly #tracer = ownTracer()
  readonly #logger

  constructor(ref: SpanRef) {
    this.#ref = ref
    this.#logger = rootLogger.namespace(`${ref.traceName}-tracer`).withContext({ spanId: ref.spanId })
    this.#tracer?.startSpan(ref)
  }

  log(msg: string): void {
    this.#logger.info(msg)
    this.#tracer?.log({ ...this.#ref, msg })
  }

  warn(msg: string): void {
    this.#logger.warn(msg)
    this.#tracer?.warn({ ...this.#ref, msg })
  }

  error(msg: string): void {
    this.#logger.error(msg)
    this.#tracer?.error({ ...this.#ref, msg })
  }

  /** Ends the trace as failed; only the first abort of a run is reported. */
  abort(reason: AbortReason, details?: string): void {
    this.#logger.error(`ABORTED. Reason: ${reason}. ${details ?? ''}`)
    this.#tracer?.abort({ ...this.#ref, reason, details })
  }

  startSpan(spanId: string): TraceSpan {
    this.#logger.info(`START: ${spanId}`)
    return new TraceSpan({ traceName: this.#ref.traceName, spanId, parentSpanId: this.#ref.spanId })
  }

  finishSpan(): void {
    this.#logger.info(`FINISH: ${this.#ref.spanId}`)
    this.#tracer?.finishSpan(this.#ref)
  }
}

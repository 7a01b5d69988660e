import { ownTracer } from './own-tracer.ts'
import { TraceSpan } from './trace-span.ts'

/** A long operation that is followed through all processes. It holds only its name: make one wherever it is needed. */
export class Trace {
  readonly #name: string

  constructor(name: string) {
    this.#name = name
  }

  async startTrace(): Promise<void> {
    await ownTracer()?.startTrace(this.#name)
  }

  async stopTrace(): Promise<void> {
    await ownTracer()?.stopTrace(this.#name)
  }

  getTraceSpan(spanId: string, parentSpanId?: string): TraceSpan {
    return new TraceSpan({ traceName: this.#name, spanId, parentSpanId })
  }
}

/** Follows a user's way into a room, from the click to the connected session. */
export class ConnectionTrace extends Trace {
  constructor() {
    super('connection')
  }
}

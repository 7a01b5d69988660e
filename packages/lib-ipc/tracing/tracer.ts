import type { AbortReason } from './abort-reason.ts'

/** Identifies a span in IPC messages. */
export interface SpanRef {
  traceName: string
  spanId: string
  parentSpanId?: string
}
export type TraceLine = SpanRef & { msg: string }
export type TraceAbort = SpanRef & { reason: AbortReason; details?: string }

/** Writes traces: the main process's service itself, or a window's client of it. */
export interface Tracer {
  startTrace(traceName: string): Promise<void>
  stopTrace(traceName: string): Promise<void>
  abort(abort: TraceAbort): void
  log(line: TraceLine): void
  warn(line: TraceLine): void
  error(line: TraceLine): void
  startSpan(span: SpanRef): void
  finishSpan(span: SpanRef): void
}

export const traceChannels = {
  startTrace: 'trace-start',
  stopTrace: 'trace-stop',
  abort: 'trace-abort',
  log: 'trace-span-log',
  warn: 'trace-span-warn',
  error: 'trace-span-error',
  startSpan: 'trace-start-span',
  finishSpan: 'trace-end-span',
} as const satisfies Record<keyof Tracer, string>

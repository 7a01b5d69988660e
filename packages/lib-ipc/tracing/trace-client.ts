import type { IpcRenderer } from 'electron'
import { type SpanRef, type TraceAbort, traceChannels, type TraceLine, type Tracer } from './tracer.ts'

/** Forwards a window's traces to the main process. Failures are logged, never thrown. */
export class TraceClient implements Tracer {
  readonly #page: IpcRenderer

  constructor(page: IpcRenderer) {
    this.#page = page
  }

  startTrace = (traceName: string) => this.#send('startTrace', traceName)
  stopTrace = (traceName: string) => this.#send('stopTrace', traceName)
  abort = (abort: TraceAbort) => void this.#send('abort', abort)
  log = (line: TraceLine) => void this.#send('log', line)
  warn = (line: TraceLine) => void this.#send('warn', line)
  error = (line: TraceLine) => void this.#send('error', line)
  startSpan = (span: SpanRef) => void this.#send('startSpan', span)
  finishSpan = (span: SpanRef) => void this.#send('finishSpan', span)

  async #send(operation: keyof Tracer, payload: unknown): Promise<void> {
    try {
      await this.#page.invoke(traceChannels[operation], payload)
    } catch (error) {
      console.error(`Tracing failed (${operation})`, error)
    }
  }
}

import { ensureValue } from '../helpers/ensure-value.ts'
import { LogLevel, type LogProcessor, type LogRecord } from './log-record.ts'

type Print = (message: string, ...details: unknown[]) => void

/** Prints records through a namespaced debug printer, one for each owner and level. */
export class DebugBackend implements LogProcessor {
  readonly #printerFactory: (namespace: string) => Print
  readonly #printers = new Map<string, Print>()

  constructor({ printerFactory }: { printerFactory: (namespace: string) => Print }) {
    this.#printerFactory = printerFactory
  }

  processLog({ owner, message, level, context }: LogRecord): void {
    const namespace = (level === LogLevel.Info ? owner : [...owner, level]).join(':')
    const print = ensureValue(this.#printers, namespace, () => this.#printerFactory(namespace))
    if (Object.keys(context).length === 0) print(message)
    else print(message, context)
  }
}

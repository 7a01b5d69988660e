import { ensureValue } from '@orvelle/lib-base/ensure-value.ts'
import type { LogProcessor, LogRecord } from './log-record.ts'

type Print = (message: string, ...details: unknown[]) => void

/** Prints records with one function for each namespace, such as "orvelle:chat" and "orvelle:chat:warn". */
export class DebugBackend implements LogProcessor {
  readonly #printerFactory: (namespace: string) => Print
  readonly #printers = new Map<string, Print>()

  constructor(printerFactory: (namespace: string) => Print) {
    this.#printerFactory = printerFactory
  }

  processLog({ owner, message, level, context }: LogRecord): void {
    const namespace = [...owner, ...(level === 'info' ? [] : [level])].join(':')
    const print = ensureValue(this.#printers, namespace, () => this.#printerFactory(namespace))
    if (Object.keys(context).length > 0) print(message, context)
    else print(message)
  }
}

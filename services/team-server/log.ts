import { createInterface } from 'node:readline'
import type { Readable } from 'node:stream'

type Print = (line: string) => void

/** Prints a line of the server's log, with its time. */
export const log = (line: string, print: Print = console.log): void => print(`${new Date().toISOString()} ${line}`)

/** Takes over what a service prints. */
export function logLinesOf(output: Readable, print: Print): void {
  createInterface(output).on('line', (line) => log(line, print))
}

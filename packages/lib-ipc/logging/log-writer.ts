import { isRendererProcess } from '../helpers/platform.ts'
import { pageChannel } from '../rpc/page-channel.ts'
import { describeValue } from './describe-value.ts'
import { isFailureLine } from './is-failure-line.ts'
import { localTime } from './local-time.ts'
import type { LogLevel } from './log-record.ts'
import { maskSecrets } from './mask-secrets.ts'

/** Carries the lines of the pages to the main process, which alone writes files. */
export const logLineChannel = 'orvelle.log-line'

/** The console as it was before `redirectConsole`. */
const originalConsole = { ...console }

let isQuiet = false
let writeToFile = (line: string) => pageChannel()?.send(logLineChannel, line)

/** Sends the lines of this process to a file; without it, a page's lines go to the main process's. */
export function writeLinesTo(write: (line: string) => void): void {
  writeToFile = write
}

/** From now on the console gets only failures, those of the pages too. The log files still get everything. */
export function quietConsole(): void {
  isQuiet = true
}

/** Prints a line of a log file if it belongs on a quiet console. */
export function printIfFailure(line: string): void {
  if (isQuiet && isFailureLine(line)) originalConsole.error(line)
}

/** Writes one text, of one line or several, to the console and to the log file. */
export function writeLog(level: LogLevel, text: string): void {
  const now = localTime()
  const [, timeOfDay] = now.split(' ')
  const line = `[${now}] [${level}] ${text}`
  if (isQuiet) printIfFailure(line)
  else originalConsole[level](`[${timeOfDay}] [${isRendererProcess ? 'renderer' : 'main'}] [${level}] ${text}`)
  writeToFile(line)
}

/** Lets what any module prints reach the log file too. */
export function redirectConsole(): void {
  const writerAt =
    (level: LogLevel) =>
    (...values: unknown[]) =>
      writeLog(level, values.map((value) => describeValue(maskSecrets(value))).join(' '))
  console.log = writerAt('info')
  console.info = writerAt('info')
  console.warn = writerAt('warn')
  console.error = writerAt('error')
}

import { isRendererProcess } from '../helpers/platform.ts'
import { pageChannel } from '../rpc/page-channel.ts'
import { describeValue } from './describe-value.ts'
import { localTime } from './local-time.ts'
import type { LogLevel } from './log-record.ts'
import { maskSecrets } from './mask-secrets.ts'

/** Carries the lines of the pages to the main process, which alone writes files. */
export const logLineChannel = 'orvelle.log-line'

/** The console as it was before `redirectConsole`. */
const originalConsole = { ...console }

let writeToFile = (line: string) => pageChannel()?.send(logLineChannel, line)

/** Sends the lines of this process to a file; without it, a page's lines go to the main process's. */
export function writeLinesTo(write: (line: string) => void): void {
  writeToFile = write
}

/** Writes one text, of one line or several, to the console and to the log file. */
export function writeLog(level: LogLevel, text: string): void {
  const now = localTime()
  const [, timeOfDay] = now.split(' ')
  originalConsole[level](`[${timeOfDay}] [${isRendererProcess ? 'renderer' : 'main'}] [${level}] ${text}`)
  writeToFile(`[${now}] [${level}] ${text}`)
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

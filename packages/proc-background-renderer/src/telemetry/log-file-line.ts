import type { StatusType } from '@orvelle/lib-log-intake/logger/status.ts'

export interface LogFileLine {
  message: string
  status: StatusType
  log_date: string
  /** Not a number when the line's date can't be read. */
  log_timestamp: number
}

/** Returns nothing for a line of another form, such as the continuation of a stack. */
export type LogLineParser = (line: string) => LogFileLine | undefined

/** The lazy patterns would take quadratic time on a long line. */
const longestHead = 200
const namedStatuses = ['error', 'warn', 'debug'] as const

const parserOf =
  (head: RegExp): LogLineParser =>
  (line) => {
    const match = head.exec(line.slice(0, longestHead))
    if (!match) return undefined
    const [text, date = '', level = ''] = match
    const time = new Date(date)
    return {
      message: line.slice(match.index + text.length),
      status: namedStatuses.find((status) => status === level.toLowerCase()) ?? 'info',
      log_date: time.toUTCString(),
      log_timestamp: time.getTime(),
    }
  }

export const parseAppLogLine = parserOf(/\[(.*?)\] \[(.*?)\]\s{1,2}/)
const parseConnectionLogLine = parserOf(/\[(.*?)\]\s/)
const parseNativeLogLine = parserOf(/^(.*?) {1,2}(.*?) /)

const parsers = new Map([
  ['renderer', parseAppLogLine],
  ['main', parseAppLogLine],
  ['connection', parseConnectionLogLine],
  ['sharing-tab', parseNativeLogLine],
  ['orvelle-native-window-control', parseNativeLogLine],
  ['orvelle-native-window-data-reader', parseNativeLogLine],
  ['orvelle-native-remote-control', parseNativeLogLine],
])

/** A rotated file such as "main.old.log" has the form of the file that it was. */
export const parserForLogFile = (name: string): LogLineParser | undefined => parsers.get(name.replace(/\..*/, ''))

import { LogLevel, type LogRecord } from './log-record.ts'

/** Captures level, source file and message, whether Chromium writes `file.cc(12)] ` or `dir/file.cc:12] `. */
const enginePattern =
  /\[(?:[^:\]]*:)?(?:\d+:)?\d+:\d+\/\d+\.\d+:(\w+):(?:[^\s\]:(]*[\\/])?([\w.]+)(?:\(\d+\)|:\d+)\] (.*)$/

const levels = new Map<string, LogLevel>([
  ['WARNING', LogLevel.Warn],
  ['ERROR', LogLevel.Error],
  ['FATAL', LogLevel.Error],
])

/** Chromium reports it as an error, again and again, when the machine has no D-Bus or no sound card. */
const missingServicePattern =
  /^(Failed to connect to the bus|Failed to call method: org\.freedesktop\.DBus\.|PcmOpen: .*No such file)/

/** Whether the message is about a desktop service that Chromium can do without. */
export const isAboutMissingService = (message: string): boolean => missingServicePattern.test(message)

/** Converts one line of Chromium's log into a record. */
export function parseEngineLine(line: string): LogRecord {
  const [, levelName = '', file = '', message] = enginePattern.exec(line) ?? []
  if (!message) {
    return { owner: ['chromium'], message: `Failed to parse log line: ${line}`, level: LogLevel.Warn, context: {} }
  }
  const level = isAboutMissingService(message) ? LogLevel.Warn : (levels.get(levelName) ?? LogLevel.Info)
  return { owner: ['chromium', file], message, level, context: {} }
}

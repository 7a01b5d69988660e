import { LogLevel, type LogRecord } from './log-record.ts'

/** Captures level, source file and message, whether Chromium writes `file.cc(12)] ` or `dir/file.cc:12] `. */
const enginePattern =
  /\[(?:[^:\]]*:)?(?:\d+:)?\d+:\d+\/\d+\.\d+:(\w+):(?:[^\s\]:(]*[\\/])?([\w.]+)(?:\(\d+\)|:\d+)\] (.*)$/

const levels = new Map<string, LogLevel>([
  ['WARNING', LogLevel.Warn],
  ['ERROR', LogLevel.Error],
  ['FATAL', LogLevel.Error],
])

/** Converts one line of Chromium's log into a record. */
export function parseEngineLine(line: string): LogRecord {
  const [, level = '', file = '', message] = enginePattern.exec(line) ?? []
  if (!message) {
    return { owner: ['chromium'], message: `Failed to parse log line: ${line}`, level: LogLevel.Warn, context: {} }
  }
  return { owner: ['chromium', file], message, level: levels.get(level) ?? LogLevel.Info, context: {} }
}

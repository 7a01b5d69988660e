import { LogLevel, type LogRecord } from './log-record.ts'

/** Finds level, source file and message, whether the engine writes `file.cc(12)] ` or `dir/file.cc:12] `. */
const enginePattern =
  /\[(?:[^:\]]*:)?(?:\d+:)?\d+:\d+\/\d+\.\d+:(\w+):(?:[^\s\]:(]*[\\/])?([\w.]+)(?:\(\d+\)|:\d+)\] (.*)$/

const levels = new Map<string, LogLevel>([
  ['WARNING', LogLevel.Warn],
  ['ERROR', LogLevel.Error],
  ['FATAL', LogLevel.Error],
])

/** The record for one line of the page engine's own log. */
export function parseEngineLine(line: string): LogRecord {
  const [, level = '', file = '', message] = enginePattern.exec(line) ?? []
  if (!message) {
    return { owner: ['chromium'], message: `Failed to parse log line: ${line}`, level: LogLevel.Warn, context: {} }
  }
  return { owner: ['chromium', file], message, level: levels.get(level) ?? LogLevel.Info, context: {} }
}

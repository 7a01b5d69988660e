import { logPipeline } from './log-pipeline.ts'
import { LogLevel, type LogProcessor } from './log-record.ts'

interface NativeLogRecord {
  message: string
  metadata: { level: string; target: string; fields: string[] }
  [field: string]: unknown
}

const levels = new Map<string, LogLevel>([
  ['TRACE', LogLevel.Debug],
  ['DEBUG', LogLevel.Debug],
  ['INFO', LogLevel.Info],
  ['WARN', LogLevel.Warn],
  ['ERROR', LogLevel.Error],
])

/** The log callback of the native modules; it must not throw into them. */
export function handleNativeLogRecord(json: string, pipeline: LogProcessor = logPipeline): void {
  try {
    const { message, metadata, ...values } = JSON.parse(json) as NativeLogRecord
    const fields = metadata.fields.filter((name) => name !== 'message')
    pipeline.processLog({
      owner: ['native', ...metadata.target.split('::')],
      message,
      level: levels.get(metadata.level) ?? LogLevel.Info,
      context: Object.fromEntries(fields.map((name) => [name, values[name]])),
    })
  } catch {
    pipeline.processLog({ owner: ['native'], message: json, level: LogLevel.Warn, context: {} })
  }
}

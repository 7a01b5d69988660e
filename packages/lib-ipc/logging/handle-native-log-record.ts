import * as v from 'valibot'
import { logPipeline } from './log-pipeline.ts'
import { errorTrackingKey, LogLevel, type LogProcessor } from './log-record.ts'

const levels = {
  TRACE: LogLevel.Debug,
  DEBUG: LogLevel.Debug,
  INFO: LogLevel.Info,
  WARN: LogLevel.Warn,
  ERROR: LogLevel.Error,
} as const

const nativeRecord = v.pipe(
  v.string(),
  v.parseJson(),
  v.looseObject({
    message: v.string(),
    metadata: v.object({
      level: v.picklist(Object.keys(levels) as (keyof typeof levels)[]),
      target: v.string(),
      fields: v.array(v.string()),
    }),
  }),
)

/** Takes the records of the code that captures and draws other programs' windows. Errors also reach error reporting. */
export function handleNativeLogRecord(text: string, pipeline: LogProcessor = logPipeline): void {
  const parsed = v.safeParse(nativeRecord, text)
  if (!parsed.success)
    return pipeline.processLog({ owner: ['native'], message: text, level: LogLevel.Warn, context: {} })
  const { message, metadata, ...values } = parsed.output
  const names = metadata.fields.filter((name) => name !== 'message')
  const level = levels[metadata.level]
  pipeline.processLog({
    owner: ['native', ...metadata.target.split('::')],
    message,
    level,
    context: {
      ...Object.fromEntries(names.map((name) => [name, values[name]])),
      ...(level === LogLevel.Error && { [errorTrackingKey]: undefined }),
    },
  })
}

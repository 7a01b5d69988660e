import { expect, test } from 'vitest'
import { handleNativeLogRecord } from './handle-native-log-record.ts'
import { errorTrackingKey, type LogRecord } from './log-record.ts'

const record = (level: string, more = {}) => ({
  message: 'opened',
  metadata: { level, target: 'capture::window', fields: ['message', ...Object.keys(more)] },
  ...more,
})

test.each([
  [JSON.stringify(record('INFO', { wid: 42 })), ['capture', 'window'], 'opened', 'info', { wid: 42 }],
  [JSON.stringify(record('TRACE')), ['capture', 'window'], 'opened', 'debug', {}],
  [JSON.stringify(record('ERROR')), ['capture', 'window'], 'opened', 'error', { [errorTrackingKey]: undefined }],
  ['no JSON', [], 'no JSON', 'warn', {}],
])('%s', (text, target, message, level, context) => {
  const records: LogRecord[] = []
  handleNativeLogRecord(text, { processLog: (record) => records.push(record) })
  expect(records).toStrictEqual([{ owner: ['native', ...target], message, level, context }])
})

import { expect, test } from 'vitest'
import type { LogRecord } from './log-record.ts'
import { handleNativeLogRecord } from './native-log-record.ts'

const metadata = { level: 'INFO', target: 'capture::window', fields: ['message', 'wid'] }

test.each([
  [
    { message: 'opened', wid: 42, metadata },
    { owner: ['native', 'capture', 'window'], message: 'opened', level: 'info', context: { wid: 42 } },
  ],
  [
    { message: 'traced', metadata: { level: 'TRACE', target: 'a', fields: ['message'] } },
    { owner: ['native', 'a'], message: 'traced', level: 'debug', context: {} },
  ],
  ['no record', { owner: ['native'], message: '"no record"', level: 'warn', context: {} }],
])('%j', (native, expected) => {
  const records: LogRecord[] = []
  handleNativeLogRecord(JSON.stringify(native), { processLog: (record) => records.push(record) })
  expect(records).toEqual([expected])
})

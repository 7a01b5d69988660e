import { expect, test } from 'vitest'
import { BufferedLogProcessor } from './buffered-log-processor.ts'
import { LogLevel } from './log-record.ts'

const record = (message: string) => ({ owner: [], message, level: LogLevel.Info, context: {} })

test('buffered records are forwarded before later ones, even those logged during the release', () => {
  const buffer = new BufferedLogProcessor()
  const forwarded: string[] = []
  for (const message of ['1', '2', '3']) buffer.processLog(record(message))
  buffer.release({
    processLog({ message }) {
      forwarded.push(message)
      if (message === '1') buffer.processLog(record('during'))
    },
  })
  buffer.processLog(record('after'))
  expect(forwarded).toEqual(['1', '2', '3', 'during', 'after'])
})

test('only the newest records are buffered', () => {
  const buffer = new BufferedLogProcessor()
  const forwarded: string[] = []
  for (let i = 1; i <= 2001; i++) buffer.processLog(record(String(i)))
  buffer.release({ processLog: ({ message }) => forwarded.push(message) })
  expect([forwarded.length, forwarded[0], forwarded.at(-1)]).toEqual([2000, '2', '2001'])
})

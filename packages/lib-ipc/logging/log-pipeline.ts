import { NODE_ENV } from '../helpers/build-environment.ts'
import { LogFilter } from './log-processors.ts'
import type { LogProcessor } from './log-record.ts'

/** The way of every record of this process. */
export const logPipeline: LogProcessor = new LogFilter(() => NODE_ENV !== 'test', {
  processLog: ({ owner, message, level }) => console[level](`[${owner.join('.')}] ${message}`),
})

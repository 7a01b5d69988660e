import type { DomainContext } from '../config/init-configuration.ts'
import type { Fields } from '../core/sanitize.ts'
import type { ContextValues } from './event-fields.ts'
import type { StatusType } from './status.ts'

/** A log as a logger or a collector hands it to the assembly. */
export interface RawLog {
  rawLogsEvent: {
    date: number
    message: string
    status: StatusType
    origin: 'logger' | 'console' | 'network' | 'source' | 'report' | 'agent'
    error?: Fields | undefined
    http?: { method: string; status_code: number; url: string }
  }
  messageContext?: Fields | undefined
  /** The page and the client's contexts at the time of a call that was made before the start. */
  savedCommonContext?: Fields
  savedContexts?: ContextValues
  domainContext?: DomainContext
  tvtags?: string[]
}

export type Collect = (log: RawLog) => void

import type { CallRecord } from './call-record.ts'

export interface CallEntry {
  id: string
  call: CallRecord
  modifiedAt: number
}

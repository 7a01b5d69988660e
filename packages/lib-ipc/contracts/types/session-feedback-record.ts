import type { OsInfo } from './os-info.ts'

export interface SessionFeedbackRecord {
  /** 1 to 5 stars. */
  rating: number
  useCase: string
  comment: string
  uid: string
  jid: string
  /** The room's id. */
  orvelle: string
  startTime: string
  endTime: string
  osVersion: OsInfo
  version: string
}

import type { OrvelleRecord } from './orvelle-record.ts'
import type { SessionStartedBy } from './session-started-by.ts'

export interface OrvelleJoinRequest {
  orvelle: OrvelleRecord
  sessionStartedBy: SessionStartedBy
}

import type { OrvelleRecord } from './orvelle-record.ts'
import type { SessionUser } from './session-user.ts'

export interface SessionInProgress {
  /** In the order in which they were first seen. */
  remoteUsers: SessionUser[]
  /** Endpoint ids of everybody seen, also of those who left. */
  remoteUsersSeen: Set<string>
  localUser: SessionUser
  orvelle: OrvelleRecord
  inlineWindowControls: boolean
  followingDeviceId: string | null
  startTime?: Date
  jitsiMeetingUniqueId?: string
}

import type { Timestamp } from './timestamp.ts'

/** What the cloud asks of a user's applications. */
export interface UserManagementRequest {
  action: 'log-out' | 'leave-session'
  /** The one device that is meant; absent: all. */
  deviceId?: string
  uid: string
  actedOn: boolean
  lastUpdated: Timestamp
}

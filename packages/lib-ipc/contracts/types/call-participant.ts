import type { BackendRole } from './backend-role.ts'

/** A remote member, as one of the two conferences reports it. */
export interface CallParticipant {
  source: BackendRole
  /** The user id. */
  id: string
  jid: string
  colorId: number
  name?: string
  photo?: string
  version: string
  deviceId?: string
}

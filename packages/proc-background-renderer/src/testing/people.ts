import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import { BackendRole, type CallParticipant } from '@orvelle/lib-ipc/contracts/types/conference.ts'
import type { OrvelleRecord } from '@orvelle/lib-ipc/contracts/types/rooms.ts'

export const ann = { uid: 'ann', name: 'Ann', photo: null, onJoin: { muteMicOnJoin: false } } as UserProfile
export const kitchen = { id: 'kitchen', name: 'Kitchen' } as OrvelleRecord

/** A remote member as a conference reports it. */
export const participant = (jid: string, source: BackendRole = BackendRole.Capture): CallParticipant => ({
  source,
  jid,
  id: `uid of ${jid}`,
  name: `${jid} in ${source}`,
  colorId: 2,
  version: 'test',
})

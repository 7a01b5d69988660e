import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import type { FriendEntry } from '@orvelle/lib-ipc/contracts/types/collaborators.ts'
import type { OrvelleRecord } from '@orvelle/lib-ipc/contracts/types/rooms.ts'

const lastUpdated = { seconds: 0, nanoseconds: 0 }

export const ann: UserProfile = {
  version: '1',
  uid: 'ann',
  name: 'Ann',
  email: 'ann@example.com',
  photo: null,
  showTour: false,
  theme: 'system',
  warnIfSharingNWindows: null,
  onJoin: { muteMicOnJoin: false, shareAllWindowsOnJoin: false, minimizeWindowsBeforeJoin: false },
  emailVerified: true,
  lastUpdated,
}

export const makeRoom = (id: string, fields?: Partial<OrvelleRecord>): OrvelleRecord => ({
  version: '1',
  createdAt: '2026-01-01T00:00:00Z',
  lastUpdated,
  id,
  name: id,
  creator: ann.uid,
  members: [ann.uid],
  ephemeral: false,
  ...fields,
})

export const makeFriend = (uid: string, fields?: Partial<FriendEntry>): FriendEntry => ({
  uid,
  name: uid,
  email: `${uid}@example.com`,
  status: 'available',
  fav: { status: 'accepted' },
  lastMet: 0,
  ...fields,
})

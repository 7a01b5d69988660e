import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import type { CallParticipant } from '@orvelle/lib-ipc/contracts/types/conference.ts'
import type { SessionUser } from '@orvelle/lib-ipc/contracts/types/session.ts'

const unknownColorId = -1

export const localUserOf = ({ uid, name, photo, onJoin }: UserProfile, deviceId: string): SessionUser => ({
  isLocal: true,
  uid,
  jid: '',
  avJid: '',
  deviceId,
  name,
  photo,
  colorId: unknownColorId,
  micEnabled: !onJoin.muteMicOnJoin,
  screenShareEnabled: 'none',
  numSharedWindows: 0,
  volumeLevel: -1,
  seen: 0,
})

export const remoteUserOf = ({ id, jid, deviceId, name, photo, colorId, version }: CallParticipant): SessionUser => ({
  isLocal: false,
  uid: id,
  jid,
  avJid: jid,
  deviceId: deviceId ?? 'unknown',
  name: name ?? null,
  photo: photo ?? null,
  colorId: typeof colorId === 'number' ? colorId : unknownColorId,
  micEnabled: false,
  screenShareEnabled: 'none',
  numSharedWindows: 0,
  version,
  volumeLevel: 0,
  seen: -1,
})

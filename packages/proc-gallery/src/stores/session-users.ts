import type { SessionUser } from '@orvelle/lib-ipc/contracts/types/session.ts'

/** The placeholder for the local user until the session reports them. */
export const placeholderUser = (): SessionUser => ({
  isLocal: true,
  uid: '',
  jid: '',
  avJid: '',
  deviceId: '',
  name: '...',
  photo: null,
  colorId: -1,
  micEnabled: false,
  videoEnabled: false,
  screenShareEnabled: 'none',
  volumeLevel: -1,
  seen: 0,
})

export const isSharing = ({ screenShareEnabled }: SessionUser) =>
  screenShareEnabled !== 'none' && screenShareEnabled !== 'hidden'

/** The session's lists know nothing of cameras, levels and codecs, so a new record takes those from the old one. */
export function withMediaState(user: SessionUser, previous: SessionUser | undefined): SessionUser {
  const record = { ...user, videoEnabled: previous?.videoEnabled ?? false }
  if (previous?.avJid !== user.avJid) return record
  return { ...record, volumeLevel: previous.volumeLevel, videoCodec: previous.videoCodec }
}

/** An endpoint id is empty until its conference gives one, and an empty id identifies nobody. */
export function findPreviousRecord(user: SessionUser, records: SessionUser[]): SessionUser | undefined {
  const findBy = (id: 'avJid' | 'jid') => records.find((record) => user[id] !== '' && record[id] === user[id])
  return findBy('avJid') ?? findBy('jid')
}

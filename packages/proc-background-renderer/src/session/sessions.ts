import { SessionConnectionState, type SessionInProgress } from '@orvelle/lib-ipc/contracts/types/session.ts'
import { NoSessionError } from '@orvelle/lib-ipc/helpers/join-error.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { pick } from 'es-toolkit'
import type { Session } from './session.ts'

const logger = rootLogger.namespace('session-api')

/** Holds the session in progress, and answers what other processes ask about it. */
export class Sessions {
  current?: Session

  get state(): SessionConnectionState {
    return this.current?.state ?? SessionConnectionState.NOT_CONNECTED
  }

  /** The session as plain data. */
  snapshot(remoteUsers: SessionInProgress['remoteUsers']): SessionInProgress | undefined {
    if (!this.current) return undefined
    const fields = pick(this.current, [
      'remoteUsersSeen',
      'localUser',
      'orvelle',
      'inlineWindowControls',
      'followingDeviceId',
      'startTime',
      'jitsiMeetingUniqueId',
    ])
    return { ...fields, remoteUsers }
  }

  require(): Session {
    if (!this.current) throw new NoSessionError()
    return this.current
  }

  isSessionInProgress(): boolean {
    return this.current !== undefined
  }

  getSessionStartTime(): Date | null {
    return this.current?.startTime ?? null
  }

  getDeviceId(): string | null {
    return this.current?.localUser.deviceId ?? null
  }

  localColorId(): number | null {
    return this.current?.localUser.colorId ?? null
  }

  /** Empty until the capture conference has reported it. */
  localUserJid(): string | null {
    return this.current?.localUser.jid ?? null
  }

  /** Null until the capture conference has reported it. */
  getLocalJitsiId(): string | null {
    return this.localUserJid() || null
  }

  getJitsiMeetingUniqueId(): string | null {
    return this.current?.jitsiMeetingUniqueId ?? null
  }

  setJitsiMeetingUniqueId(meetingId: string): void {
    const session = this.current
    if (!session) refuse('Cannot set Jitsi meeting ID - no session in progress')
    const stored = (session.jitsiMeetingUniqueId ??= meetingId)
    if (stored !== meetingId) refuse(`Meeting ID mismatch: existing=${stored}, new=${meetingId}`)
  }
}

function refuse(message: string): never {
  logger.error(message)
  throw new Error(message)
}

import type { Scope } from '@orvelle/lib-base/scope.ts'
import type { ConferenceOpenParams } from '@orvelle/lib-ipc/contracts/types/conference.ts'
import type { Logger } from '@orvelle/lib-ipc/logging/logger.ts'
import type { LibraryConference } from './library/conference-library.ts'

export interface JoinedConference {
  /** Ends with the leave, or earlier when the server is lost. */
  readonly scope: Scope
  readonly conference: LibraryConference
  readonly params: ConferenceOpenParams
}

/** Called as soon as the library has joined, before any further event. The opening waits for the promise. */
export type JoinedListener = (joined: JoinedConference) => void | Promise<void>

/** What the parts of a conference know of its room. */
export interface PartsRoom {
  readonly logger: Logger
  /** Undefined before and after a conference. */
  readonly joined: JoinedConference | undefined
  onJoined(listener: JoinedListener): void
}

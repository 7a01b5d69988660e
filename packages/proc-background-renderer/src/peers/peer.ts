import type { Scope } from '@orvelle/lib-base/scope.ts'
import type { SessionUser } from '@orvelle/lib-ipc/contracts/types/session.ts'
import type { PeerMessage } from '@orvelle/lib-ipc/peer/peer-message.ts'

/** One remote member of the running session, as the features see it. */
export interface Peer {
  /** Ends when the member leaves or the session ends. */
  readonly scope: Scope
  readonly user: SessionUser
  /** The session's own record of the local user, which it updates in place. */
  readonly localUser: SessionUser
  /** Sends without waiting; a failure is logged. */
  send(message: PeerMessage): void
}

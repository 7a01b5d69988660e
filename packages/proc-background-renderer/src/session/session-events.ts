import type { DelegatingEventEmitter, EventsOf } from '@orvelle/lib-base/emitter.ts'
import type { SessionApi } from '@orvelle/lib-ipc/contracts/session-api.ts'

/** Emits the events of the session API to its subscribers in other processes. */
export type SessionEvents = Pick<DelegatingEventEmitter<EventsOf<SessionApi>>, 'emit'>

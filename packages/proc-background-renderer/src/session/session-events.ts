import type { SessionApi } from '@orvelle/lib-ipc/contracts/session-api.ts'
import type { DelegatingEventEmitter } from '@orvelle/lib-ipc/rpc/delegating-event-emitter.ts'
import type { EventsOf } from '@orvelle/lib-ipc/rpc/service-descriptor.ts'

/** Emits the events of the session API to its subscribers in other processes. */
export type SessionEvents = Pick<DelegatingEventEmitter<EventsOf<SessionApi>>, 'emit'>

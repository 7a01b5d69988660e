import { events, service } from '../rpc/service-descriptor.ts'

/**
 * A member's input waits until the user pauses, or, while they are "away" in a window that nobody can share, comes back. It
 * gets through then, or is dropped when it has waited for too long.
 */
export type InputDelay = 'waiting' | 'away' | 'over' | 'dropped'

export type InputDelayEvents = {
  /** Comes again and again while the input of this member waits. */
  'input-delayed': [jid: string, delay: InputDelay]
}

/** The remote-control page tells the background process alone whose input waits. */
export const inputDelays = service('input-delays', events<InputDelayEvents>())

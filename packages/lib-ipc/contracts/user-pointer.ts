import { events, service } from '../rpc/service-descriptor.ts'
import type { Point } from './types/geometry.ts'

export type UserPointerEvents = {
  /** The local user has moved the pointer to this point of the screen. */
  'pointer-moved': [position: Point]
}

/** The remote-control page tells the background process alone where the user points. */
export const userPointer = service('user-pointer', events<UserPointerEvents>())

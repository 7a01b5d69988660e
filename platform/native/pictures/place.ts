import type { Rectangle } from 'electron'

/** The area of the shared picture that holds the window or display with this id. */
export interface Place extends Rectangle {
  id: number
}

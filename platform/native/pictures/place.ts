import type { Rectangle } from 'electron'

/** Where in the common picture a window or display lies that is shown under this id. */
export interface Place extends Rectangle {
  id: number
}

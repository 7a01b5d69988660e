import type { OrvelleDisplay } from './orvelle-display.ts'

export interface DisplayChangeRequest {
  /** The operating system changed the displays, not the user. */
  osChange: boolean
  targetDisplay: OrvelleDisplay | null
  fromPicker: boolean
  removedDisplays: OrvelleDisplay[]
  resizedDisplays: OrvelleDisplay[]
}

import type { Timestamp } from './timestamp.ts'

export interface UserProfile {
  version: string
  uid: string
  name: string | null
  email: string | null
  photo: string | null
  /** The product tour is still to be shown. */
  showTour: boolean
  theme: string
  warnIfSharingNWindows: number | null
  onJoin: {
    muteMicOnJoin: boolean
    shareAllWindowsOnJoin: boolean
    minimizeWindowsBeforeJoin: boolean
  }
  emailVerified: boolean
  lastUpdated: Timestamp
  /** The user chose the name. */
  customName?: boolean
}

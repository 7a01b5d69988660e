/** A timestamp in the format of the cloud's documents. */
export interface Timestamp {
  seconds: number
  nanoseconds: number
}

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
  /** The user uploaded the photo. */
  customPhoto?: boolean
}

/** How an e-mail address signs in. */
export type LoginMethod =
  { type: 'password' | 'google' } | { type: 'openid'; loginPage: string } | { type: 'error'; message: string }

/** A request from the cloud to a user's devices. */
export interface UserManagementRequest {
  action: 'log-out' | 'leave-session'
  /** The target device; all devices if absent. */
  deviceId?: string
  uid: string
  actedOn: boolean
  lastUpdated: Timestamp
}

export interface ApiToken {
  id: string
  note: string
  /** Only set in the response that creates the token. */
  secret?: string
}

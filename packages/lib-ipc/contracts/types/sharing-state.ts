export const SharingState = {
  NotSharing: 0,
  /** Paused while nobody else is in the session. */
  Suspended: 1,
  SharingAll: 2,
  SharingSelected: 3,
} as const
export type SharingState = (typeof SharingState)[keyof typeof SharingState]

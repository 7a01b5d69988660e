/** The messages that spans log at the key points of a join. */
export const Milestone = {
  JITSI_CONFERENCE_JOINED: "MILESTONE: We've successfully joined the jitsi conference",
  GOT_JIDS: 'MILESTONE: Got both jids.',
  FIREBASE_ACTIVE_JOINED: "MILESTONE: We're in the firebsae conference",
  LOCAL_USER_APPEARED: 'MILESTONE: Local user appeared. DING!',
} as const
export type Milestone = (typeof Milestone)[keyof typeof Milestone]

export interface Friendship {
  status: 'not-requested' | 'requested' | 'accepted'
  /** The user who asked. */
  requester?: string
}

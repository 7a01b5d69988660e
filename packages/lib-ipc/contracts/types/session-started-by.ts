/** What the user did to start a session. */
export type SessionStartedBy =
  | 'orvelle-list-click'
  | 'orvelle-create-dialog'
  | 'user-call'
  | 'invite-link'
  | 'invite-link-slack'
  | 'start-session-from-menubar'
  | 'switch-session-from-menubar'

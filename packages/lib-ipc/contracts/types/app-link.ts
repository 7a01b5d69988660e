/** What a link asks of the application. */
export type AppLink =
  | { urlType: 'invite'; isValid: false }
  | { urlType: 'invite'; isValid: true; name: string; inviteId: string; isSlackLink?: true }
  | { urlType: 'openDialog'; isValid: true; dialog: 'invite-your-team' }
  | { urlType: 'call'; isValid: boolean; uid?: string }
  | { urlType: 'auth'; isValid: true; tokenId?: string }

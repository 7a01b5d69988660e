/** How an e-mail address signs in. */
export type LoginMethod =
  { type: 'password' | 'google' } | { type: 'openid'; loginPage: string } | { type: 'error'; message: string }

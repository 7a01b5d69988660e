import type { LoginMethod } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import type { Account } from '../accounts/accounts.ts'

/** The paths that the application opens, and the provider that each stands for. */
export const loginPages = new Map([
  ['/google/v2/index.html', 'google.com'],
  ['/tolvane/v2/index.html', 'oidc.tolvane'],
  ['/openid/v2/index.html', undefined],
])

/** An account signs in the way it was made. */
export function loginMethodOf(account: Account | undefined, origin: string): LoginMethod {
  const page = account?.loginPage
  if (!page) return { type: 'password' }
  return loginPages.get(page) === 'google.com' ? { type: 'google' } : { type: 'openid', loginPage: origin + page }
}

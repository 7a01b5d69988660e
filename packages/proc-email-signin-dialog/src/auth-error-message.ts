const unreachable = "We're unable to reach the Orvelle server"

const messages = new Map<unknown, string>([
  ['auth/wrong-password', 'Incorrect password'],
  ['auth/user-not-found', 'No account with that email address exists'],
  ['auth/too-many-requests', 'Too many login attempts. Try again later'],
  ['auth/user-disabled', 'This account has been disabled'],
  ['auth/invalid-credential', 'Your session has expired. Please sign in again'],
  ['auth/email-already-in-use', 'An account with that email address already exists'],
  ['auth/network-request-failed', unreachable],
  ['unavailable', unreachable], // The account answered, but not the database with the profile.
])

/** Returns the message to show for a failed sign-in, or undefined for an unknown error. */
export function getAuthErrorMessage(error: unknown): string | undefined {
  return typeof error === 'object' && error !== null && 'code' in error ? messages.get(error.code) : undefined
}

import { toRequestError } from '../http/request-error.ts'

const texts = new Map([
  ['EMAIL_NOT_FOUND', 'There is no account with this address.'],
  ['INVALID_PASSWORD', 'This is not the password.'],
  ['EMAIL_EXISTS', 'There is an account with this address already. Sign in instead.'],
  ['INVALID_EMAIL', 'This is no e-mail address.'],
])

/** An error as a page shows it: without the code that is meant for the SDK. */
export function faultText(error: unknown): string {
  const { plainMessage } = toRequestError(error)
  return texts.get(plainMessage) ?? plainMessage
}

import { TEST_RUNNER } from '@orvelle/lib-ipc/process/build-environment.ts'

const loopbackHosts = ['127.0.0.1', 'localhost', '[::1]']

/**
 * Returns the URL of the sign-in page to open in the browser. It can come from the cloud, and other schemes could run a
 * program, so only https and the local cloud's pages are accepted.
 */
export function loginPageAddress(
  text: string,
  userName: string | undefined,
  localCloud: string | undefined,
  isTestRunner = TEST_RUNNER,
): URL {
  const address = URL.parse(text)
  const isLocal = address?.origin === localCloud || (isTestRunner && loopbackHosts.includes(address?.hostname ?? ''))
  if (address?.protocol !== 'https:' && !(address?.protocol === 'http:' && isLocal)) {
    throw new Error('Invalid login page address')
  }
  if (userName) address.searchParams.set('username', userName)
  return address
}

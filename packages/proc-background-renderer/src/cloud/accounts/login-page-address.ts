import { TEST_RUNNER } from '@orvelle/lib-ipc/helpers/build-environment.ts'

const loopbackHosts = ['127.0.0.1', 'localhost', '[::1]']

/**
 * The address at which the browser signs a person in. It can come from the cloud, and the system would run a program for
 * any scheme: only secure pages are opened, and those of the cloud on this machine.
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

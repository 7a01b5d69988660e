import { setGlobalProxyFromEnv } from '@orvelle/lib-base/node-http.ts'

/**
 * From now on, this process asks other machines through the proxy that the environment names, as Chromium does. Node.js
 * would also send it the requests to this machine.
 */
export function useUsersProxy(): void {
  const { https_proxy, HTTPS_PROXY, no_proxy, NO_PROXY } = process.env
  if (https_proxy || HTTPS_PROXY) setGlobalProxyFromEnv({ https_proxy, HTTPS_PROXY, no_proxy, NO_PROXY })
}

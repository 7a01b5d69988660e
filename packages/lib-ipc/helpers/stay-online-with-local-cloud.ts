import { installation } from '../settings/installation.ts'

/**
 * Chromium reports a machine with only the loopback interface as offline, and our code and the cloud SDKs then give
 * up. A local cloud needs no network, so with one this page always counts as online.
 */
export function stayOnlineWithLocalCloud(): void {
  const { serverUrl, cloudPort } = installation().settings
  if (serverUrl || !cloudPort) return
  Object.defineProperty(navigator, 'onLine', { value: true, configurable: true })
  addEventListener('offline', (event) => event.stopImmediatePropagation(), { capture: true })
}

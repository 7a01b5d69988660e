import type { InstallationSettings } from '@orvelle/lib-ipc/settings/installation-settings.ts'
import { ownCloudAddress } from '@orvelle/lib-ipc/settings/own-cloud-address.ts'

/** Limits what the page may load. A script sets the policy because the hosts of photos depend on the installation. */
export function applyPagePolicy(settings: InstallationSettings): void {
  const { photoHosts, useFirebaseEmulators, firebaseEmulatorPorts, logIntakeProxy } = settings
  const emulator = useFirebaseEmulators ? `http://127.0.0.1:${firebaseEmulatorPorts.storage}` : ''
  const policy = document.createElement('meta')
  policy.httpEquiv = 'Content-Security-Policy'
  policy.content = [
    "script-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    `connect-src 'self' https: wss: ${URL.parse(logIntakeProxy)?.origin ?? ''}`,
    `img-src 'self' blob: data: ${photoHosts} ${ownCloudAddress(settings) ?? emulator}`,
    "media-src 'self' blob:",
    "frame-src 'self'",
    "object-src 'none'",
  ].join('; ')
  document.head.append(policy)
}

import type { InstallationSettings } from './installation-settings.ts'

/** The origin of Orvelle's own cloud, on the team's server or on this machine; nothing with a Firebase project. */
export function ownCloudAddress({
  serverUrl,
  cloudPort,
}: Pick<InstallationSettings, 'serverUrl' | 'cloudPort'>): string | undefined {
  if (serverUrl) return new URL(serverUrl).origin
  return cloudPort ? `http://127.0.0.1:${cloudPort}` : undefined
}

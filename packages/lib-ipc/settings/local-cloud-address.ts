import type { InstallationSettings } from './installation-settings.ts'

/** Where the cloud that comes with the application is found, if this installation uses it. */
export const localCloudAddress = ({ cloudPort }: Pick<InstallationSettings, 'cloudPort'>): string | undefined =>
  cloudPort ? `http://127.0.0.1:${cloudPort}` : undefined

import { type Api, call, service } from '../rpc/service-descriptor.ts'

export const desktopShellService = service('desktop-shell-service', {
  /** Opens the URL in the system's default application. */
  openExternal: call<(url: string) => Promise<void>>(),
  /** Whether the desktop has a program for that page of its settings, such as `ms-settings:mousetouchpad`. */
  hasSettingsPage: call<(url: string) => Promise<boolean>>(),
})
export type DesktopShellService = Api<typeof desktopShellService>

import { type Api, call, service } from '../rpc/service-descriptor.ts'

export const desktopShellService = service('desktop-shell-service', {
  /** Opens the URL in the system's default application. */
  openExternal: call<(url: string) => Promise<void>>(),
})
export type DesktopShellService = Api<typeof desktopShellService>

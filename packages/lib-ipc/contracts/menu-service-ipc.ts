import { type Api, call, service } from '../rpc/service-descriptor.ts'

export const menuServiceIpc = service('menu-service-ipc', {
  showInSessionTopMenu: call<() => Promise<void>>(),
  showLobbyTopMenu: call<() => Promise<void>>(),
  enableShortcuts: call<() => Promise<void>>(),
  disableShortcuts: call<() => Promise<void>>(),
})
export type MenuServiceIpc = Api<typeof menuServiceIpc>

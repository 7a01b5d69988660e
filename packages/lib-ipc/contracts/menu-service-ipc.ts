import { defineService } from '../rpc/service-descriptor.ts'

export interface MenuServiceIpc {
  showInSessionTopMenu(): Promise<void>
  showLobbyTopMenu(): Promise<void>
  enableShortcuts(): Promise<void>
  disableShortcuts(): Promise<void>
}

export const menuServiceIpc = defineService<MenuServiceIpc>('menu-service-ipc', {
  showInSessionTopMenu: 'function',
  showLobbyTopMenu: 'function',
  enableShortcuts: 'function',
  disableShortcuts: 'function',
})

import { defineService } from '../rpc/service-descriptor.ts'

export interface DesktopShellService {
  /** Opens the URL in the system's default application. */
  openExternal(url: string): Promise<void>
}

export const desktopShellService = defineService<DesktopShellService>('desktop-shell-service', {
  openExternal: 'function',
})

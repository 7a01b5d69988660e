import { defineService } from '../rpc/service-descriptor.ts'

export interface DesktopShellService {
  /** Opens the address with the system's program for it. */
  openExternal(url: string): Promise<void>
}

export const desktopShellService = defineService<DesktopShellService>('desktop-shell-service', {
  openExternal: 'function',
})

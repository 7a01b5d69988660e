import type { DesktopShellService as Contract } from '@orvelle/lib-ipc/contracts/desktop-shell-service.ts'
import type { Hosted } from '@orvelle/lib-ipc/rpc/register-proxy.ts'
import { shell } from '@orvelle/shell/electron.ts'
import { externalAddress } from './external-address.ts'

export class DesktopShellService implements Hosted<Contract> {
  async openExternal(url: string): Promise<void> {
    await shell.openExternal(externalAddress(url))
  }

  async hasSettingsPage(url: string): Promise<boolean> {
    return shell.hasSettingsPage(url)
  }
}

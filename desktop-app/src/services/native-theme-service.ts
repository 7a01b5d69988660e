import type { NativeThemeIpc } from '@orvelle/lib-ipc/contracts/native-theme-ipc.ts'
import type { Hosted } from '@orvelle/lib-ipc/rpc/register-proxy.ts'

export class NativeThemeService implements Hosted<NativeThemeIpc> {
  readonly shouldUseDarkColors = () => true
}

import { describe } from '../rpc/service-descriptor.ts'

export interface NativeThemeIpc {
  shouldUseDarkColors(): Promise<boolean>
}

export const nativeThemeIpc = describe<NativeThemeIpc>('native-theme-ipc', {
  shouldUseDarkColors: 'function',
})

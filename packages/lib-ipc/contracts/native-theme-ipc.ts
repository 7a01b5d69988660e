import { defineService } from '../rpc/service-descriptor.ts'

export interface NativeThemeIpc {
  shouldUseDarkColors(): Promise<boolean>
}

export const nativeThemeIpc = defineService<NativeThemeIpc>('native-theme-ipc', {
  shouldUseDarkColors: 'function',
})

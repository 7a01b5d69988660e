import { type Api, call, service } from '../rpc/service-descriptor.ts'

export const nativeThemeIpc = service('native-theme-ipc', {
  // Served, but not called by any other process.
  shouldUseDarkColors: call<() => Promise<boolean>>(),
})
export type NativeThemeIpc = Api<typeof nativeThemeIpc>

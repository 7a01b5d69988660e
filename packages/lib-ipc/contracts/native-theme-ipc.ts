import { type Api, call, service } from '../rpc/service-descriptor.ts'

export const nativeThemeIpc = service('native-theme-ipc', {
  // The contract has it, but no other process asks for it.
  shouldUseDarkColors: call<() => Promise<boolean>>(),
})
export type NativeThemeIpc = Api<typeof nativeThemeIpc>

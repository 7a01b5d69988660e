import { type Api, call, service } from '../rpc/service-descriptor.ts'
import type { WindowCreationOptions, WindowIds, WindowKind } from './types/windows.ts'

export const windowCreationService = service('window-creation-service', {
  createWindow: call<(kind: WindowKind, options: WindowCreationOptions) => Promise<WindowIds>>(),
  openWebrtcDebugger: call<() => Promise<void>>(),
  destroyChatWindow: call<() => Promise<void>>(),
  hideChatWindow: call<() => Promise<void>>(),

  // Served, but not called by any other process.
  closeChatWindow: call<() => Promise<void>>(),
})
export type WindowCreationService = Api<typeof windowCreationService>

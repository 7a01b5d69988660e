import { describe } from '../rpc/service-descriptor.ts'
import type { WindowCreationOptions } from './types/window-creation-options.ts'
import type { WindowIds } from './types/window-ids.ts'
import type { WindowKind } from './types/window-kind.ts'

export interface WindowCreationService {
  createWindow(kind: WindowKind, options: WindowCreationOptions): Promise<WindowIds>
  openWebrtcDebugger(): Promise<void>
  closeChatWindow(): Promise<void>
  destroyChatWindow(): Promise<void>
  hideChatWindow(): Promise<void>
}

export const windowCreationService = describe<WindowCreationService>('window-creation-service', {
  createWindow: 'function',
  openWebrtcDebugger: 'function',
  closeChatWindow: 'function',
  destroyChatWindow: 'function',
  hideChatWindow: 'function',
})

import { defineService } from '../rpc/service-descriptor.ts'
import type { WindowCreationOptions, WindowIds, WindowKind } from './types/windows.ts'

export interface WindowCreationService {
  createWindow(kind: WindowKind, options: WindowCreationOptions): Promise<WindowIds>
  openWebrtcDebugger(): Promise<void>
  closeChatWindow(): Promise<void>
  destroyChatWindow(): Promise<void>
  hideChatWindow(): Promise<void>
}

export const windowCreationService = defineService<WindowCreationService>('window-creation-service', {
  createWindow: 'function',
  openWebrtcDebugger: 'function',
  closeChatWindow: 'function',
  destroyChatWindow: 'function',
  hideChatWindow: 'function',
})

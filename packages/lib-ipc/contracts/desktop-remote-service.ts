import type {
  MessageBoxOptions,
  MessageBoxReturnValue,
  OpenDialogOptions,
  OpenDialogReturnValue,
  SourcesOptions,
} from 'electron'
import type { BuildEnvironment } from '../helpers/build-environment.ts'
import { defineService } from '../rpc/service-descriptor.ts'
import type { DesktopCaptureSource, DisplaySnapshot } from './types/displays.ts'

export interface SnapshotOptions {
  thumbnailSize: { maxWidth: number; maxHeight: number }
}

export interface DesktopRemoteService {
  showMessageBox(options: MessageBoxOptions): Promise<MessageBoxReturnValue>
  showErrorBox(box: { title: string; content: string }): Promise<void>
  /** The dialog is attached to the window with that id, if it still exists. */
  showOpenDialog(windowId: number, options: OpenDialogOptions): Promise<OpenDialogReturnValue>
  setNativeTheme(source: 'system' | 'light' | 'dark'): Promise<void>
  /** Whether a DNS query finds the installation's probe host. */
  probeNetwork(): Promise<boolean>
  getArgv(): Promise<string[]>
  getEnvVariable<Name extends keyof BuildEnvironment>(name: Name): Promise<BuildEnvironment[Name]>
  getDesktopCapturerSources(options: SourcesOptions): Promise<DesktopCaptureSource[]>
  getDisplaySnapshots(options: SnapshotOptions): Promise<{ displays: DisplaySnapshot[] }>
}

export const desktopRemoteService = defineService<DesktopRemoteService>('desktop-remote-service', {
  showMessageBox: 'function',
  showErrorBox: 'function',
  showOpenDialog: 'function',
  setNativeTheme: 'function',
  probeNetwork: 'function',
  getArgv: 'function',
  getEnvVariable: 'function',
  getDesktopCapturerSources: 'function',
  getDisplaySnapshots: 'function',
})

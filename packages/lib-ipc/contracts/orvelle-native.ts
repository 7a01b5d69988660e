import { defineService } from '../rpc/service-descriptor.ts'
import type { Bounds } from './types/geometry.ts'
import type { CpuThrottlingStats } from './types/machine.ts'

/** Native desktop operations; window ids are native ones. A failed native call returns undefined. */
export interface OrvelleNative {
  recordingAllowed(): Promise<boolean>
  requestAudioRecordingAccess(): Promise<void>
  openAccessibilityPrivacySettings(): Promise<void>
  openAudioPrivacySettings(): Promise<void>
  requestScreenRecordingAccess(): Promise<void>
  /** Passes its seven arguments to the native module. */
  moveWindowWithWid(...args: unknown[]): Promise<void>
  /** The point is in window pixels, or -1, -1. `jid` identifies the requesting member. */
  bringWindowToTop(jid: string, wid: number, x: number, y: number): Promise<void>
  minimizeWindowWithWid(wid: number): Promise<void>
  /** In percent. */
  getDisplayScaleFactorForWindow(wid: number): Promise<number | undefined>
  /** 1 is 100 %. */
  getDisplayScaleFactorForDisplayId(displayId: number): Promise<number>
  /** Only the main process can call this, because a callback can't be sent over IPC. */
  startDisplayScaleMonitor(callback: (first: unknown, second: unknown, isChanged: boolean) => void): Promise<void>
  stopDisplayScaleMonitor(): Promise<void>
  getScreenBoundsForDisplayId(displayId: number): Promise<{ screenRect: Bounds; visibleRect: Bounds }>
  getSpaceIdForDisplay(displayId: number): Promise<number>
  getSpaceIdForWindow(wid: number): Promise<number>
  isOnVisibleSpace(wid: number): Promise<boolean>
  leaveOrvelle(): Promise<void>
  getCpuThrottlingStats(): Promise<CpuThrottlingStats | undefined>
  registerSegfaultHandler(): Promise<unknown>
}

export const orvelleNative = defineService<OrvelleNative>('orvelle-native', {
  recordingAllowed: 'function',
  requestAudioRecordingAccess: 'function',
  openAccessibilityPrivacySettings: 'function',
  openAudioPrivacySettings: 'function',
  requestScreenRecordingAccess: 'function',
  moveWindowWithWid: 'function',
  bringWindowToTop: 'function',
  minimizeWindowWithWid: 'function',
  getDisplayScaleFactorForWindow: 'function',
  getDisplayScaleFactorForDisplayId: 'function',
  startDisplayScaleMonitor: 'function',
  stopDisplayScaleMonitor: 'function',
  getScreenBoundsForDisplayId: 'function',
  getSpaceIdForDisplay: 'function',
  getSpaceIdForWindow: 'function',
  isOnVisibleSpace: 'function',
  leaveOrvelle: 'function',
  getCpuThrottlingStats: 'function',
  registerSegfaultHandler: 'function',
})

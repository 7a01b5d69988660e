import { type Api, call, service } from '../rpc/service-descriptor.ts'
import type { Bounds } from './types/geometry.ts'
import type { CpuThrottlingStats } from './types/machine.ts'

/** Native desktop operations; window ids are native ones. A failed native call returns undefined. */
export const orvelleNative = service('orvelle-native', {
  recordingAllowed: call<() => Promise<boolean>>(),
  openAccessibilityPrivacySettings: call<() => Promise<void>>(),
  openAudioPrivacySettings: call<() => Promise<void>>(),
  requestScreenRecordingAccess: call<() => Promise<void>>(),
  /** The point is in window pixels, or -1, -1. `jid` identifies the requesting member. */
  bringWindowToTop: call<(jid: string, wid: number, x: number, y: number) => Promise<void>>(),
  minimizeWindowWithWid: call<(wid: number) => Promise<void>>(),
  /** 1 is 100 %. */
  getDisplayScaleFactorForDisplayId: call<(displayId: number) => Promise<number>>(),
  stopDisplayScaleMonitor: call<() => Promise<void>>(),
  getSpaceIdForDisplay: call<(displayId: number) => Promise<number>>(),
  getSpaceIdForWindow: call<(wid: number) => Promise<number>>(),
  leaveOrvelle: call<() => Promise<void>>(),
  getCpuThrottlingStats: call<() => Promise<CpuThrottlingStats | undefined>>(),

  // Served, but not called by any other process.
  requestAudioRecordingAccess: call<() => Promise<void>>(),
  /** Passes its seven arguments to the native module. */
  moveWindowWithWid: call<(...args: unknown[]) => Promise<void>>(),
  /** In percent. */
  getDisplayScaleFactorForWindow: call<(wid: number) => Promise<number | undefined>>(),
  /** Only the main process can call this, because a callback can't be sent over IPC. */
  startDisplayScaleMonitor:
    call<(callback: (first: unknown, second: unknown, isChanged: boolean) => void) => Promise<void>>(),
  getScreenBoundsForDisplayId: call<(displayId: number) => Promise<{ screenRect: Bounds; visibleRect: Bounds }>>(),
  isOnVisibleSpace: call<(wid: number) => Promise<boolean>>(),
  registerSegfaultHandler: call<() => Promise<unknown>>(),
})
export type OrvelleNative = Api<typeof orvelleNative>

import { type Api, call, service } from '../rpc/service-descriptor.ts'
import type { Bounds } from './types/geometry.ts'
import type { CpuThrottlingStats } from './types/machine.ts'

/** Native desktop operations; window ids are native ones. A failed native call returns undefined. */
export const orvelleNative = service('orvelle-native', {
  recordingAllowed: call<() => Promise<boolean>>(),
  requestAudioRecordingAccess: call<() => Promise<void>>(),
  openAccessibilityPrivacySettings: call<() => Promise<void>>(),
  openAudioPrivacySettings: call<() => Promise<void>>(),
  requestScreenRecordingAccess: call<() => Promise<void>>(),
  /** Passes its seven arguments to the native module. */
  moveWindowWithWid: call<(...args: unknown[]) => Promise<void>>(),
  /** The point is in window pixels, or -1, -1. `jid` identifies the requesting member. */
  bringWindowToTop: call<(jid: string, wid: number, x: number, y: number) => Promise<void>>(),
  minimizeWindowWithWid: call<(wid: number) => Promise<void>>(),
  /** In percent. */
  getDisplayScaleFactorForWindow: call<(wid: number) => Promise<number | undefined>>(),
  /** 1 is 100 %. */
  getDisplayScaleFactorForDisplayId: call<(displayId: number) => Promise<number>>(),
  /** Only the main process can call this, because a callback can't be sent over IPC. */
  startDisplayScaleMonitor:
    call<(callback: (first: unknown, second: unknown, isChanged: boolean) => void) => Promise<void>>(),
  stopDisplayScaleMonitor: call<() => Promise<void>>(),
  getScreenBoundsForDisplayId: call<(displayId: number) => Promise<{ screenRect: Bounds; visibleRect: Bounds }>>(),
  getSpaceIdForDisplay: call<(displayId: number) => Promise<number>>(),
  getSpaceIdForWindow: call<(wid: number) => Promise<number>>(),
  isOnVisibleSpace: call<(wid: number) => Promise<boolean>>(),
  leaveOrvelle: call<() => Promise<void>>(),
  getCpuThrottlingStats: call<() => Promise<CpuThrottlingStats | undefined>>(),
  registerSegfaultHandler: call<() => Promise<unknown>>(),
})
export type OrvelleNative = Api<typeof orvelleNative>

import { defineService } from '../rpc/service-descriptor.ts'
import type { OrvelleDisplay } from './types/displays.ts'
import type { Point } from './types/geometry.ts'

/**
 * Injects the members' mouse and keyboard input into local windows and displays. `jid` identifies the member who sent
 * the input. Coordinates are pixels of the window, or of the screen for a display or the share box.
 */
export interface OrvelleNativeRemoteControl {
  requestRemoteControlAccess(): Promise<void>
  remoteControlAllowed(): Promise<boolean>
  sharingStarted(threadPriority?: string): Promise<void>
  sharingStopped(): Promise<void>
  refreshVirtualScreen(): Promise<void>
  sendMouseUpToWid(jid: string, wid: number, x: number, y: number, clicks: number, button: number): Promise<void>
  sendMouseDownToWid(jid: string, wid: number, x: number, y: number, clicks: number, button: number): Promise<void>
  sendMouseMoveToWid(jid: string, wid: number, x: number, y: number): Promise<void>
  sendMouseWheelToWid(jid: string, wid: number, x: number, y: number, dx: number, dy: number): Promise<void>
  sendMouseMove(
    jid: string,
    mouseDown: boolean,
    x: number,
    y: number,
    button: number,
    display?: OrvelleDisplay,
  ): Promise<void>
  sendMouseUpOrDown(
    jid: string,
    isDown: boolean,
    x: number,
    y: number,
    button: number,
    clicks: number,
    display?: OrvelleDisplay,
  ): Promise<void>
  sendMouseWheel(jid: string, x: number, y: number, dx: number, dy: number, display?: OrvelleDisplay): Promise<void>
  sendKeystrokeGlobal(
    jid: string,
    flags: number,
    key: string,
    code: string,
    keyDown: boolean,
    isComposed: boolean,
  ): Promise<void>
  sendKeystrokeToWid(
    jid: string,
    wid: number,
    flags: number,
    key: string,
    code: string,
    keyDown: boolean,
    isComposed: boolean,
  ): Promise<void>
  /** Returns the character that the key produces without modifiers; empty on Windows. */
  getUnalteredKey(code: string): Promise<string>
  setPreferredPointerDevice(kind: 'mouse' | 'touchpad'): Promise<void>
  monitorMouseEvents(): Promise<void>
  stopMonitoringMouseEvents(): Promise<void>
  /** Returns the local pointer's positions since the last call. */
  fetchMouseEvents(): Promise<Point[]>
  pasteTextToWid(jid: string, wid: number, text: string): Promise<void>
  pasteTextIntoActiveWindow(jid: string, text: string): Promise<void>
  copyToClipboard(jid: string, wid: number, cut: boolean): Promise<void>
  copyToClipboardFromActiveWindow(jid: string, cut: boolean): Promise<void>
  /** Drops the input that still waits, and releases all keys and buttons. */
  cleanup(): Promise<void>
  leaveOrvelle(): Promise<void>
  /** Sets the macOS applications that can't be controlled while a whole display is shared. */
  updateFullDisplayBlacklistedApps(names: string[]): Promise<void>
  useExperimentalRemoteControl(): Promise<void>
  setUseRemoteControlV2(isOn: boolean): Promise<void>
}

export const orvelleNativeRemoteControl = defineService<OrvelleNativeRemoteControl>('orvelle-native-remote-control', {
  requestRemoteControlAccess: 'function',
  remoteControlAllowed: 'function',
  sharingStarted: 'function',
  sharingStopped: 'function',
  refreshVirtualScreen: 'function',
  sendMouseUpToWid: 'function',
  sendMouseDownToWid: 'function',
  sendMouseMoveToWid: 'function',
  sendMouseWheelToWid: 'function',
  sendMouseMove: 'function',
  sendMouseUpOrDown: 'function',
  sendMouseWheel: 'function',
  sendKeystrokeGlobal: 'function',
  sendKeystrokeToWid: 'function',
  getUnalteredKey: 'function',
  setPreferredPointerDevice: 'function',
  monitorMouseEvents: 'function',
  stopMonitoringMouseEvents: 'function',
  fetchMouseEvents: 'function',
  pasteTextToWid: 'function',
  pasteTextIntoActiveWindow: 'function',
  copyToClipboard: 'function',
  copyToClipboardFromActiveWindow: 'function',
  cleanup: 'function',
  leaveOrvelle: 'function',
  updateFullDisplayBlacklistedApps: 'function',
  useExperimentalRemoteControl: 'function',
  setUseRemoteControlV2: 'function',
})

import { defineService } from '../rpc/service-descriptor.ts'
import type { Point } from './types/geometry.ts'

/** Pixels from the top left corner of the native window, or of the screen when there is no window. */
export type PointerTarget = Point & { window?: number }

/** Without a window the key goes to whichever has the focus. */
export interface KeyTarget {
  window?: number
  /** As in `KeyboardEvent.key`. */
  key: string
  modifiers: ('Shift' | 'Control' | 'Alt')[]
}

/**
 * The desktop's pointer and keyboard, which the main process serves to the remote-control page alone. Events go out in
 * the order of the calls. One that names a window reaches that window or is dropped.
 */
export interface NativeInput {
  movePointer(jid: string, target: PointerTarget): Promise<void>
  pressButton(jid: string, target: PointerTarget, button: number): Promise<void>
  releaseButton(jid: string, target: PointerTarget, button: number): Promise<void>
  /** In pixels, positive to the right and down. */
  turnWheel(jid: string, target: PointerTarget, delta: Point): Promise<void>
  /** Whether the key went out. */
  pressKey(target: KeyTarget): Promise<boolean>
  releaseKey(key: string): Promise<void>
  /** Presses Ctrl+V if the clipboard still holds that text, and waits for the program to take it. */
  pressPaste(window: number | undefined, text: string): Promise<void>
  /** Where the local user has moved the pointer since the last call, if at all. */
  fetchUserPosition(): Promise<Point | undefined>
  /** Drops the input that still waits, and releases all keys and buttons. */
  releaseAll(): Promise<void>
  /** Also undoes what typing has changed in the keyboard layout. */
  reset(): Promise<void>
}

export const nativeInput = defineService<NativeInput>('native-input', {
  movePointer: 'function',
  pressButton: 'function',
  releaseButton: 'function',
  turnWheel: 'function',
  pressKey: 'function',
  releaseKey: 'function',
  pressPaste: 'function',
  fetchUserPosition: 'function',
  releaseAll: 'function',
  reset: 'function',
})

import { type Api, call, events, service } from '../rpc/service-descriptor.ts'
import type { Point } from './types/geometry.ts'
import type { UserPointerEvents } from './user-pointer.ts'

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
export const nativeInput = service('native-input', {
  ...events<UserPointerEvents>(),
  movePointer: call<(jid: string, target: PointerTarget) => Promise<void>>(),
  pressButton: call<(jid: string, target: PointerTarget, button: number) => Promise<void>>(),
  releaseButton: call<(jid: string, target: PointerTarget, button: number) => Promise<void>>(),
  /** In pixels, positive to the right and down. */
  turnWheel: call<(jid: string, target: PointerTarget, delta: Point) => Promise<void>>(),
  /** Whether the key went out. */
  pressKey: call<(target: KeyTarget) => Promise<boolean>>(),
  releaseKey: call<(key: string) => Promise<void>>(),
  /** Presses the key if the clipboard still holds that text, and waits for the program to take it. */
  pressPaste: call<(target: KeyTarget, text: string) => Promise<void>>(),
  /** Where the local user has moved the pointer since the last call, if at all. */
  fetchUserPosition: call<() => Promise<Point | undefined>>(),
  /** Drops the input that still waits, and releases all keys and buttons. */
  releaseAll: call<() => Promise<void>>(),
  /** Also undoes what typing has changed in the keyboard layout. */
  reset: call<() => Promise<void>>(),
})
export type NativeInput = Api<typeof nativeInput>

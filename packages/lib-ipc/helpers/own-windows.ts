import { installation } from '../settings/installation.ts'
import { OWN_TAB_TITLE, PAIR_WINDOW_TITLE } from './app-constants.ts'

interface NativeWindow {
  pid: number
  title: string
}

/** Whether the window is one of ours that shows another member's shared window. */
export function isOwnPairWindow({ pid, title }: NativeWindow): boolean {
  return title === PAIR_WINDOW_TITLE && pid === installation().mainProcessId
}

export function isOwnTabWindow({ title }: Pick<NativeWindow, 'title'>): boolean {
  return title === OWN_TAB_TITLE
}

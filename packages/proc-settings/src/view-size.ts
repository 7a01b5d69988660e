import type { Size } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import { MAIN_MENU_HEIGHT, MAIN_MENU_WIDTH } from '@orvelle/lib-ipc/helpers/app-constants.ts'

export type ViewName =
  | 'Splash'
  | 'Login'
  | 'WaitingForLoginToken'
  | 'WaitingForEmailSignUp'
  | 'EmailNotVerified'
  | 'Permissions'
  | 'PermissionsContinue'
  | 'UnsupportedOS'
  | 'ForceUpdate'
  | 'ForceUpdateButNotAllowed'
  | 'WhatsNew'
  | 'OrvelleList'
  | 'EditChannel'

const roomListHeight = 540
const whatsNewWidth = 796

/** The window's size for a view, in screen pixels. The room list keeps a height that the user has chosen. */
export function sizeOfView(view: ViewName, zoom: number, currentHeight: number): Size {
  const width = (view === 'WhatsNew' ? whatsNewWidth : MAIN_MENU_WIDTH) * zoom
  if (view !== 'OrvelleList') return { width, height: MAIN_MENU_HEIGHT * zoom }
  const isOurs = [MAIN_MENU_HEIGHT, roomListHeight].some((height) => Math.abs(height * zoom - currentHeight) < 1)
  return { width, height: isOurs ? roomListHeight * zoom : currentHeight }
}

import type { ScreenBounds } from '../display/screen-bounds.ts'
import { DialogRequests } from './dialog-requests.ts'
import { Dialogs } from './dialogs.ts'
import { DisplayFollowing } from './display-following.ts'
import { HintWindow } from './hint-window.ts'
import { MainMenuWindow } from './main-menu-window.ts'
import { OverlayWindows } from './overlay-windows.ts'
import { SessionWindow } from './session-window.ts'
import { type SessionLink, SessionWindows } from './session-windows.ts'
import { ShareBoxes } from './share-boxes.ts'
import { SharingNotificationController } from './sharing-notification-controller.ts'
import { TutorialWindows } from './tutorial-windows.ts'

/** Creates the modules that decide which windows exist, where they stand and which of them is shown. */
export function createFrontend(screenBounds: ScreenBounds, session: SessionLink, isSignedIn: () => boolean) {
  const mainMenu = new MainMenuWindow(screenBounds, () => void dialogs.closeDialog())
  const sessionWindow = new SessionWindow(screenBounds)
  const dialogs: Dialogs = new Dialogs(screenBounds, async () => {
    // In a session the Main Menu is hidden, and the work stays on the session's display.
    if (sessionWindow.id === undefined) await displayFollowing.updateScreenBoundsAccordingToSettingsWindow()
  })
  const overlays = new OverlayWindows()
  const hint = new HintWindow(screenBounds, session.scope)
  const toast = new SharingNotificationController(screenBounds)
  const shareBoxes = new ShareBoxes(screenBounds, session.scope)
  const tutorial = new TutorialWindows(screenBounds, sessionWindow)
  const displayFollowing = new DisplayFollowing({ screenBounds, mainMenu, sessionWindow, dialogs, overlays })
  const sessionWindows = new SessionWindows({
    session,
    sessionWindow,
    mainMenu,
    overlays,
    toast,
    dialogs,
    tutorial,
    displayFollowing,
  })
  const dialogRequests = new DialogRequests({ dialogs, sessionScope: session.scope, isSignedIn, sessionWindows })
  return {
    mainMenu,
    sessionWindow,
    sessionWindows,
    dialogs,
    dialogRequests,
    hint,
    toast,
    shareBoxes,
    tutorial,
    displayFollowing,
  }
}
export type Frontend = ReturnType<typeof createFrontend>

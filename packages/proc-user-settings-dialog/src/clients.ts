import { desktopAppService } from '@orvelle/lib-ipc/contracts/desktop-app-service.ts'
import { desktopRemoteService } from '@orvelle/lib-ipc/contracts/desktop-remote-service.ts'
import { desktopShellService } from '@orvelle/lib-ipc/contracts/desktop-shell-service.ts'
import { menuServiceIpc } from '@orvelle/lib-ipc/contracts/menu-service-ipc.ts'
import { pictureChooser } from '@orvelle/lib-ipc/contracts/picture-chooser.ts'
import { createProxy } from '@orvelle/lib-ipc/rpc/create-proxy.ts'

export { analyticsClient as analytics } from '@orvelle/lib-ipc/contracts/analytics.ts'
export { firebaseClient as cloud } from '@orvelle/lib-ipc/contracts/firebase.ts'
export { frontendControllerClient as frontend } from '@orvelle/lib-ipc/contracts/frontend-controller.ts'
export { galleryClient as sessionWindow } from '@orvelle/lib-ipc/contracts/gallery.ts'
export { remoteControlClient as remoteControl } from '@orvelle/lib-ipc/contracts/remote-control-client.ts'
export { sessionApiClient as session } from '@orvelle/lib-ipc/contracts/session-api.ts'
export { settingsClient as mainMenu } from '@orvelle/lib-ipc/contracts/settings.ts'
export { tolvaneClient as logUpload } from '@orvelle/lib-ipc/contracts/tolvane.ts'

export const app = createProxy(desktopAppService)
export const desktop = createProxy(desktopRemoteService)
export const menus = createProxy(menuServiceIpc)
export const pictures = createProxy(pictureChooser)
export const shell = createProxy(desktopShellService)

import { appService } from '@orvelle/lib-ipc/contracts/app-service.ts'
import { browserWindowOrvelle } from '@orvelle/lib-ipc/contracts/browser-window-orvelle.ts'
import { clipboardKeeper } from '@orvelle/lib-ipc/contracts/clipboard-keeper.ts'
import { desktopAppService } from '@orvelle/lib-ipc/contracts/desktop-app-service.ts'
import { desktopRemoteService } from '@orvelle/lib-ipc/contracts/desktop-remote-service.ts'
import { desktopShellService } from '@orvelle/lib-ipc/contracts/desktop-shell-service.ts'
import { menuServiceIpc } from '@orvelle/lib-ipc/contracts/menu-service-ipc.ts'
import { orvelleNative } from '@orvelle/lib-ipc/contracts/orvelle-native.ts'
import { powermonitorService } from '@orvelle/lib-ipc/contracts/powermonitor-service.ts'
import { screenCast as screenCastService } from '@orvelle/lib-ipc/contracts/screen-cast.ts'
import { screenService } from '@orvelle/lib-ipc/contracts/screen-service.ts'
import { sharingTab as sharingTabService } from '@orvelle/lib-ipc/contracts/sharing-tab.ts'
import { windowCreationService } from '@orvelle/lib-ipc/contracts/window-creation-service.ts'
import { createProxy } from '@orvelle/lib-ipc/rpc/create-proxy.ts'

// The services of the main process.
export const app = createProxy(desktopAppService)
export const clipboards = createProxy(clipboardKeeper)
export const creation = createProxy(windowCreationService)
export const desktop = createProxy(desktopRemoteService)
/** Its contract's name says "app", but it tells only of the machine. */
export const machine = createProxy(appService)
export const menu = createProxy(menuServiceIpc)
export const native = createProxy(orvelleNative)
export const power = createProxy(powermonitorService)
export const screen = createProxy(screenService)
export const screenCast = createProxy(screenCastService)
export const sharingTab = createProxy(sharingTabService)
export const shell = createProxy(desktopShellService)
export const windows = createProxy(browserWindowOrvelle)

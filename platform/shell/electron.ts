import type * as Electron from 'electron'
import type { app } from './app/app.ts'
import type { BrowserWindow } from './browser-window.ts'
import type { WebContents } from './contents/web-contents.ts'
import type { screen } from './screen/screen.ts'

export { app } from './app/app.ts'
export { session } from './contents/session.ts'
export { webContents, type WebContents } from './contents/web-contents.ts'
export { desktopCapturer } from './images/desktop-capturer.ts'
export { nativeImage } from './images/native-image.ts'
export { Menu } from './menus/menu.ts'
export { ipcMain } from './messages/ipc-main.ts'
export { MessageChannelMain, type MessagePortMain } from './messages/message-port-main.ts'
export { net } from './network/net.ts'
export { netLog } from './network/net-log.ts'
export { screen, type Screen } from './screen/screen.ts'
export { dialog } from './sheets/dialog.ts'
export { clipboard } from './system/clipboard.ts'
export { nativeTheme } from './system/native-theme.ts'
export { powerMonitor } from './system/power-monitor.ts'
export { powerSaveBlocker } from './system/power-save-blocker.ts'
export { shell } from './system/shell.ts'
export { systemPreferences } from './system/system-preferences.ts'
export { Tray } from './menus/tray.ts'
export { BrowserWindow } from './browser-window.ts'

type Shared<Own, Theirs, Except> = Exclude<keyof Own & keyof Theirs, keyof NodeJS.EventEmitter | Except>
type Fits<Own extends Pick<Theirs, Shared<Own, Theirs, Except>>, Theirs, Except = never> = Own

/** The shell has only a part of Electron's API. This proves that the part agrees with Electron's declarations. */
export type Checked = [
  Fits<typeof app, Electron.App, 'commandLine'>,
  Fits<typeof screen, Electron.Screen>,
  Fits<BrowserWindow, Electron.BrowserWindow, 'webContents' | 'setOverlayIcon'>,
  Fits<WebContents, Electron.WebContents, 'ipc' | 'postMessage'>,
]

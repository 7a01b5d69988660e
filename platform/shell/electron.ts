import type * as Electron from 'electron'
import { app as ownApp } from './app/app.ts'
import { webContents as ownWebContents } from './contents/all-contents.ts'
import type { WebContents as OwnWebContents } from './contents/web-contents.ts'
import { ipcMain as ownIpcMain } from './messages/ipc-main.ts'
import { MessageChannelMain as OwnMessageChannelMain } from './messages/message-port-main.ts'
import { screen as ownScreen } from './screen/screen.ts'
import { BrowserWindow as OwnBrowserWindow } from './windows/browser-window.ts'

export { clipboard } from './parts/clipboard.ts'
export { desktopCapturer } from './parts/desktop-capturer.ts'
export { dialog } from './parts/dialog.ts'
export { Menu } from './parts/menu.ts'
export { nativeImage } from './parts/native-image.ts'
export { nativeTheme } from './parts/native-theme.ts'
export { netLog } from './parts/net-log.ts'
export { net } from './parts/net.ts'
export { powerMonitor } from './parts/power-monitor.ts'
export { powerSaveBlocker } from './parts/power-save-blocker.ts'
export { session } from './contents/session.ts'
export { shell } from './parts/shell.ts'
export { systemPreferences } from './parts/system-preferences.ts'
export { Tray } from './parts/tray.ts'

/**
 * What the application sees has Electron's own types, so that its code reads and checks as anywhere. Only a part of them
 * is there; `Fits` proves that this part agrees with its declarations.
 */
export const app = ownApp as unknown as Electron.App
export const ipcMain = ownIpcMain as unknown as Electron.IpcMain
export const screen = ownScreen as unknown as Electron.Screen
export const webContents = ownWebContents as unknown as typeof Electron.webContents
export const BrowserWindow = OwnBrowserWindow as unknown as typeof Electron.BrowserWindow
export const MessageChannelMain = OwnMessageChannelMain as unknown as typeof Electron.MessageChannelMain
export type BrowserWindow = Electron.BrowserWindow
export type WebContents = Electron.WebContents

type Shared<Own, Theirs, Except> = Exclude<keyof Own & keyof Theirs, keyof NodeJS.EventEmitter | Except>
type Fits<Own extends Pick<Theirs, Shared<Own, Theirs, Except>>, Theirs, Except = never> = Own

export type Checked = [
  Fits<typeof ownApp, Electron.App, 'commandLine'>,
  Fits<typeof ownScreen, Electron.Screen>,
  Fits<OwnBrowserWindow, Electron.BrowserWindow, 'webContents'>,
  Fits<OwnWebContents, Electron.WebContents, 'ipc' | 'postMessage'>,
]

import type { BrowserWindow } from './browser-window.ts'

/** The windows of the application, by their ids, in the order in which they were made. */
export const allWindows = new Map<number, BrowserWindow>()

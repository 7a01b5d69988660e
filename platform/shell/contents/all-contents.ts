import type { WebContents } from './web-contents.ts'

/** The pages of the application, by their ids. */
export const allContents = new Map<number, WebContents>()

/** Electron's `webContents` module. */
export const webContents = {
  fromId: (id: number): WebContents | undefined => allContents.get(id),
  getAllWebContents: (): WebContents[] => [...allContents.values()],
}

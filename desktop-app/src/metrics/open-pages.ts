import { webContents } from '@orvelle/shell/electron.ts'

/** A page with the system process that shows it. */
export interface OpenPage {
  pid: number
  title: string
  address: string
}

export const openPages = (): OpenPage[] =>
  webContents
    .getAllWebContents()
    .filter((page) => !page.isDestroyed())
    .map((page) => ({ pid: page.getOSProcessId(), title: page.getTitle(), address: page.getURL() }))

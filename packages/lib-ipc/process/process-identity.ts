import { pageChannel } from './page-channel.ts'

export interface ProcessIdentity {
  /** The window's kind, `main` or `unknown-process`. */
  name: string
  windowId?: number
  webContentsId?: number
}

/** Reads this process's identity from the page URL, where the main process put it. */
export function getProcessIdentity(address = pageChannel() && location.href): ProcessIdentity {
  if (!address) return { name: 'main' }
  const query = new URL(address).searchParams
  const name = query.get('window.name')
  const windowId = query.get('window.id')
  const webContentsId = query.get('webContents.id')
  if (!name || !windowId || !webContentsId) return { name: 'unknown-process' }
  return { name, windowId: Number(windowId), webContentsId: Number(webContentsId) }
}

/** Returns the URL that identifies a process in log records. */
export function identityToUrl({ name, windowId, webContentsId }: ProcessIdentity): string {
  const isWindow = name !== 'main' && name !== 'unknown-process'
  return `orvelle://${name}${isWindow ? `?window.id=${windowId}&webContents.id=${webContentsId}` : ''}`
}

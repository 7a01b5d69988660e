import { pageChannel } from './page-channel.ts'

export interface ProcessIdentity {
  /** The window's kind, `main` or `unknown-process`. */
  name: string
  windowId?: number
  webContentsId?: number
}

/** Who this process is, as the main process wrote it into the address of its page. */
export function getProcessIdentity(address = pageChannel() && location.href): ProcessIdentity {
  if (!address) return { name: 'main' }
  const query = new URL(address).searchParams
  const name = query.get('window.name')
  const windowId = query.get('window.id')
  const webContentsId = query.get('webContents.id')
  if (!name || !windowId || !webContentsId) return { name: 'unknown-process' }
  return { name, windowId: Number(windowId), webContentsId: Number(webContentsId) }
}

/** The address under which log records name a process. */
export function identityToUrl({ name, windowId, webContentsId }: ProcessIdentity): string {
  const isWindow = name !== 'main' && name !== 'unknown-process'
  return `orvelle://${name}${isWindow ? `?window.id=${windowId}&webContents.id=${webContentsId}` : ''}`
}

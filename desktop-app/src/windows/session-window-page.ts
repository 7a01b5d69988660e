import { getWebContentsRegistry } from '@orvelle/lib-ipc/rpc/web-contents-registry.ts'
import { webContents, type WebContents } from '@orvelle/shell/electron.ts'

/** The page of the session window, while there is one that works. */
export function sessionWindowPage(): WebContents | undefined {
  const page = webContents.fromId(getWebContentsRegistry().get('gallery') ?? -1)
  return page && !page.isDestroyed() && !page.isCrashed() ? page : undefined
}

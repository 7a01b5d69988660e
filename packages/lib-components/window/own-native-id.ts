import { browserWindowOrvelle } from '@orvelle/lib-ipc/contracts/browser-window-orvelle.ts'
import { ReflexiveWindowClient } from '@orvelle/lib-ipc/contracts/reflexive-window-client.ts'
import { parseMediaSourceId } from '@orvelle/lib-ipc/helpers/parse-media-source-id.ts'
import { createProxy } from '@orvelle/lib-ipc/rpc/create-proxy.ts'

/** The id by which the page's own window is shared. */
export async function ownNativeId(): Promise<number> {
  const id = await new ReflexiveWindowClient().getMyBrowserWindowId()
  const sourceId = await createProxy(browserWindowOrvelle).getMediaSourceId(id)
  if (!sourceId) throw new Error('The window has no native id')
  return parseMediaSourceId(sourceId)
}

import { pageChannel } from '../process/page-channel.ts'
import { type Client, createProxy } from '../rpc/create-proxy.ts'
import { getWebContentsRegistry } from '../rpc/web-contents-registry.ts'
import { orvelleNativeRemoteControl, type OrvelleNativeRemoteControl } from './orvelle-native-remote-control.ts'

/** All clients in this process share the target, so one listener redirects them all after a restart. */
const target = { ...orvelleNativeRemoteControl }
let isFollowing = false

/** Returns a client that follows restarts of the remote-control process. */
export function remoteControlClient(): Client<OrvelleNativeRemoteControl> {
  const webContentsId = getWebContentsRegistry().get('remote-control')
  if (webContentsId === undefined) throw new Error('remote-control channel not registered')
  target.targetWebContentsId = webContentsId
  followRestarts()
  return createProxy(target)
}

function followRestarts(): void {
  if (isFollowing) return
  isFollowing = true
  pageChannel()?.on('remote-control:process-crashed', (_event, { newWebcontentsId }: { newWebcontentsId: number }) => {
    const message = '[remote control client] remote control process crashed, updating webcontents id'
    console.log(message, target.targetWebContentsId, '->', newWebcontentsId)
    target.targetWebContentsId = newWebcontentsId
  })
}

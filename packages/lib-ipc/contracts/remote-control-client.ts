import { pageChannel } from '../process/page-channel.ts'
import { type Client, createProxy } from '../rpc/create-proxy.ts'
import { getWebContentsRegistry } from '../rpc/web-contents-registry.ts'
import { orvelleNativeRemoteControl, type OrvelleNativeRemoteControl } from './orvelle-native-remote-control.ts'

/** All clients in this process share the target, so one listener redirects them all after a restart. */
const target = { ...orvelleNativeRemoteControl }
let hostEnd = new AbortController()
let isFollowing = false

/** Returns a client that follows restarts of the remote-control process. Pending calls reject when it exits. */
export function remoteControlClient(): Client<OrvelleNativeRemoteControl> {
  const webContentsId = getWebContentsRegistry().get('remote-control')
  if (webContentsId === undefined) throw new Error('remote-control channel not registered')
  setTarget(webContentsId)
  followRestarts()
  return createProxy(target)
}

function setTarget(webContentsId: number): void {
  if (webContentsId === target.targetWebContentsId) return
  hostEnd.abort()
  hostEnd = new AbortController()
  target.hostEnded = hostEnd.signal
  target.targetWebContentsId = webContentsId
}

function followRestarts(): void {
  if (isFollowing) return
  isFollowing = true
  pageChannel()?.on('remote-control:process-crashed', (_event, { newWebcontentsId }: { newWebcontentsId: number }) => {
    const message = '[remote control client] remote control process crashed, updating webcontents id'
    console.log(message, target.targetWebContentsId, '->', newWebcontentsId)
    setTarget(newWebcontentsId)
  })
}

import { chatFiles } from '@orvelle/lib-ipc/contracts/chat-files.ts'
import { ChatHubClient } from '@orvelle/lib-ipc/contracts/chat-hub-client.ts'
import { desktopShellService } from '@orvelle/lib-ipc/contracts/desktop-shell-service.ts'
import { createProxy } from '@orvelle/lib-ipc/rpc/create-proxy.ts'
import { once } from 'es-toolkit'

// Everything that the stores talk to. A client is made when it is needed, so a missing window fails only that action.
export { jitsiFacadeClient as conference } from '@orvelle/lib-ipc/contracts/jitsi-facade.ts'
export { sessionApiClient as session } from '@orvelle/lib-ipc/contracts/session-api.ts'
export const desktopShell = () => createProxy(desktopShellService)
export const files = once(() => createProxy(chatFiles))
export const hub = new ChatHubClient<'chat'>()

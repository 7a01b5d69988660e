import { type Api, call, service } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'

/** Opens the main process's sockets in the background process; each is then served under its id. */
export const websocketFactory = service('websocket-factory', {
  createProxiedWebSocket: call<(socket: { id: string; url: string; protocols: string | string[] }) => Promise<void>>(),
})
export type WebsocketFactory = Api<typeof websocketFactory>

export const websocketFactoryClient = windowHosted(websocketFactory, 'main')

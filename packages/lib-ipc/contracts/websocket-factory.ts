import { defineService } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'

/** Opens the main process's sockets in the background process; each is then served under its id. */
export interface WebsocketFactory {
  createProxiedWebSocket(socket: { id: string; url: string; protocols: string | string[] }): Promise<void>
}

export const websocketFactory = defineService<WebsocketFactory>('websocket-factory', {
  createProxiedWebSocket: 'function',
})

export const websocketFactoryClient = windowHosted(websocketFactory, 'main')

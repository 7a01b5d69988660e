import type { Client } from '../rpc/create-proxy.ts'
import { type Api, call, events, service } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'

type SocketEvents = {
  open: [readyState: number]
  message: [readyState: number, event: { data: unknown; origin: string }]
  error: [readyState: number]
  close: [readyState: number, event: { code: number; reason: string; wasClean: boolean }]
}

/**
 * One of the main process's sockets; the real WebSocket is in the background process. The channel is the socket's id:
 * `websocket:` and a random UUID.
 */
export const websocketProxy = (id: string) =>
  service(id, {
    ...events<SocketEvents>(),
    open: call<() => Promise<void>>(),
    send: call<(message: string | Uint8Array<ArrayBuffer>) => Promise<void>>(),
    close: call<() => Promise<void>>(),
  })
export type WebsocketProxy = Api<ReturnType<typeof websocketProxy>>

export const websocketProxyClient = (id: string): Client<WebsocketProxy> => windowHosted(websocketProxy(id), 'main')()

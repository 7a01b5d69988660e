import type { Emits } from '@orvelle/lib-base/emitter.ts'
import type { Client } from '../rpc/create-proxy.ts'
import { defineService, eventFunctions, type ServiceDescriptor } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'

type SocketEvents = {
  open: [readyState: number]
  message: [readyState: number, event: { data: unknown; origin: string }]
  error: [readyState: number]
  close: [readyState: number, event: { code: number; reason: string; wasClean: boolean }]
}

/** One of the main process's sockets; the real WebSocket is in the background process. */
export interface WebsocketProxy extends Emits<SocketEvents> {
  open(): Promise<void>
  send(message: string | Uint8Array<ArrayBuffer>): Promise<void>
  close(): Promise<void>
}

/** The channel is the socket's id: `websocket:` and a random UUID. */
export const websocketProxy = (id: string): ServiceDescriptor<WebsocketProxy> =>
  defineService(id, { open: 'function', send: 'function', close: 'function', ...eventFunctions })

export const websocketProxyClient = (id: string): Client<WebsocketProxy> => windowHosted(websocketProxy(id), 'main')()

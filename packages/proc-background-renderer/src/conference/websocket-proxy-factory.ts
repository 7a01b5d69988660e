import type { WebsocketFactory } from '@orvelle/lib-ipc/contracts/websocket-factory.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import type { Hosted } from '@orvelle/lib-ipc/rpc/register-proxy.ts'
import { type ProxySocketRequest, WebSocketProxy } from './websocket-proxy.ts'

const logger = rootLogger.namespace('websocket-proxy')

/** Opens WebSockets in Chromium on behalf of the main process. */
export class WebSocketProxyFactory implements Hosted<WebsocketFactory> {
  createProxiedWebSocket(request: ProxySocketRequest): void {
    logger.info('Creating new instance of WebSocket proxy', { sessionId: request.id })
    new WebSocketProxy(request)
  }
}

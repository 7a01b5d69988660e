import type { MainChannel } from './main-process.ts'
import { ownTransport } from './own-transport.ts'
import { ProxyServer } from './proxy-server.ts'
import type { Hosted } from './register-proxy.ts'
import type { ServiceDescriptor } from './service-descriptor.ts'
import type { RpcRequest } from './wire.ts'

/**
 * Serves an object of the main process to one window, on that window's own `webContents.ipc`. The window uses
 * `createProxy` as usual; the requests of all other windows get no answer.
 */
export function serveWindow<Service>(
  ipc: Pick<MainChannel, 'on'>,
  { channel }: ServiceDescriptor<Service>,
  target: Hosted<NoInfer<Service>> & object,
): void {
  const server = new ProxyServer(target, ownTransport())
  ipc.on(channel, ({ sender }, request, correlationId) => {
    server
      .handle(request as RpcRequest, sender.id, correlationId as string)
      .catch((error: unknown) => console.error('[orvelle-ipc]', error))
  })
}

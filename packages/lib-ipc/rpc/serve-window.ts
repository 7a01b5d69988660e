import type { MainChannel } from '../process/shell-ipc.ts'
import { ownTransport } from './own-transport.ts'
import { ProxyServer } from './proxy-server.ts'
import type { Complete } from './register-proxy.ts'
import type { ServiceDescriptor } from './service-descriptor.ts'
import type { RpcRequest } from './wire.ts'

/**
 * Serves parts of the main process to one window, on that window's own `webContents.ipc`. The window uses `createProxy`
 * as usual; the requests of all other windows get no answer.
 */
export function serveWindow<Service, const Parts extends object[]>(
  ipc: Pick<MainChannel, 'on'>,
  contract: ServiceDescriptor<Service>,
  ...parts: Parts & Complete<Service, Parts>
): void {
  const server = new ProxyServer(contract, parts, ownTransport())
  ipc.on(contract.channel, ({ sender }, request, correlationId) => {
    server
      .handle(request as RpcRequest, sender.id, correlationId as string)
      .catch((error: unknown) => console.error('[orvelle-ipc]', error))
  })
}

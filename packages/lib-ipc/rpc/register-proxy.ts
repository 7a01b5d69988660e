import type { Emits, EventsOf } from '@orvelle/lib-base/emitter.ts'
import type { End } from '@orvelle/lib-base/scope.ts'
import { IpcProxyError } from './ipc-proxy-error.ts'
import { ownTransport } from './own-transport.ts'
import { ProxyServer } from './proxy-server.ts'
import type { MemberName, ServiceDescriptor } from './service-descriptor.ts'
import { namesAnotherSender, type RpcRequest } from './wire.ts'

type Local<Member> = [Member] extends [(...args: infer Args) => infer Result]
  ? (...args: Args) => Awaited<Result> | Promise<Awaited<Result>>
  : Member | Promise<Awaited<Member>>

/** The host's side of a service: results and values may be plain or promises. */
export type Hosted<Service> = {
  readonly [Name in MemberName<Service>]: Local<Service[Name]>
} & ('on' extends keyof Service ? Emits<EventsOf<Service>> : unknown)

const servers = new Map<string, ProxyServer>()

/** Serves an object to the other processes and returns a function that unregisters it. */
export function registerProxy<Service>(
  { channel }: ServiceDescriptor<Service>,
  target: Hosted<NoInfer<Service>> & object,
  transport = ownTransport(),
): End {
  if (servers.has(channel)) {
    throw new IpcProxyError(`Proxy object has already been registered on channel ${channel}`)
  }
  const server = new ProxyServer(target, transport)
  servers.set(channel, server)
  transport.listen(channel, (sender, request, correlationId) => {
    if (sender !== undefined && namesAnotherSender(request, sender)) return
    const requester = sender ?? (request as RpcRequest | undefined)?.requesterWebContentsId
    server
      .handle(request as RpcRequest, requester, correlationId as string)
      .catch((error: unknown) => console.error('[orvelle-ipc]', error))
  })
  return () => {
    transport.removeAllListeners(channel)
    if (!servers.delete(channel)) throw new IpcProxyError(`No proxy is registered on channel ${channel}`)
  }
}

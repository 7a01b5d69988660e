import type { Emits, EventMap, EventName, EventsOf } from '@orvelle/lib-base/emitter.ts'
import { IpcProxyError } from './ipc-proxy-error.ts'
import { ownTransport } from './own-transport.ts'
import { RemoteEvents } from './remote-events.ts'
import { sendProxyRequest } from './send-proxy-request.ts'
import { type MemberName, ProxyPropertyType, type ServiceDescriptor } from './service-descriptor.ts'
import type { Transport } from './transport.ts'
import type { RpcRequest } from './wire.ts'

type Remote<Member> = [Member] extends [(...args: infer Args) => infer Result]
  ? [Result] extends [Promise<unknown>]
    ? Member
    : (...args: Args) => Promise<Awaited<Result>>
  : Promise<Awaited<Member>>

interface RemoteEventFunctions<Events extends EventMap> extends Emits<Events> {
  on<Name extends EventName<Events>>(event: Name, callback: (...args: Events[Name]) => void): this
  once<Name extends EventName<Events>>(event: Name, callback: (...args: Events[Name]) => void): this
  off<Name extends EventName<Events>>(event: Name, callback: (...args: Events[Name]) => void): this
  removeAllListeners(event?: EventName<Events>): this
}

/** A service as other processes see it: every value and every function's result is a promise. */
export type Client<Service> = { readonly [Name in MemberName<Service>]: Remote<Service[Name]> } & RemoteEventFunctions<
  EventsOf<Service>
>

export interface TimeLimits<Service = unknown> {
  /** How long a call waits for its reply. By default there is no limit. */
  timeoutMs?: number
  /** The functions that wait for their reply without a limit, because their host limits its own steps. */
  unlimited?: readonly MemberName<Service>[]
}

export interface ProxyOptions<Service = unknown> extends TimeLimits<Service> {
  transport?: Transport
}

/** Creates a client for a service in another process. Values are read once and then cached. */
export function createProxy<Service>(
  descriptor: ServiceDescriptor<Service>,
  { timeoutMs, unlimited = [], transport = ownTransport() }: ProxyOptions<Service> = {},
): Client<Service> {
  transport.checkHost(descriptor.targetWebContentsId)
  const events = new RemoteEvents(descriptor, transport)
  const proxy: Record<string, unknown> = {
    on: (event: string, callback: () => void) => (events.on(event, callback), proxy),
    once: (event: string, callback: () => void) => (events.once(event, callback), proxy),
    off: (event: string, callback: () => void) => (events.off(event, callback), proxy),
    removeAllListeners: (event?: string) => (events.removeAllListeners(event), proxy),
  }

  const makeMember = (propKey: string, kind: ProxyPropertyType): unknown => {
    const limitMs = (unlimited as readonly string[]).includes(propKey) ? undefined : timeoutMs
    const send = (request: RpcRequest) => sendProxyRequest(request, descriptor, transport, limitMs)
    if (kind === ProxyPropertyType.Value) return send({ type: 'get', propKey })
    if (kind === ProxyPropertyType.Function) return (...args: unknown[]) => send({ type: 'apply', propKey, args })
    throw new IpcProxyError(`Unrecognised ProxyPropertyType [${String(kind)}]`)
  }
  for (const [name, kind] of Object.entries(descriptor.properties)) {
    if (kind === ProxyPropertyType.EventFunction) {
      if (!Object.hasOwn(proxy, name)) throw new IpcProxyError(`Event method ${name} not supported`)
      continue
    }
    let member: unknown
    Object.defineProperty(proxy, name, { get: () => (member ??= makeMember(name, kind)) })
  }
  return proxy as Client<Service>
}

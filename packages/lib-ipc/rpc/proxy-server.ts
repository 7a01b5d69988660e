import type { End } from '@orvelle/lib-base/scope.ts'
import { IpcProxyError } from './ipc-proxy-error.ts'
import { serializeError, serializeErrorBriefly } from './serialized-error.ts'
import type { ServiceDescriptor } from './service-descriptor.ts'
import type { Transport } from './transport.ts'
import { ProxyRequestType, ProxyResponseType, type RpcReply, type RpcRequest } from './wire.ts'

type Part = Readonly<Record<string, unknown>>

/** Serves the members of one contract to the other processes. */
export class ProxyServer {
  /** The part that has the member, by the member's name. */
  readonly #owners = new Map<string, Part>()
  readonly #transport: Transport
  readonly #subscriptions = new Map<string, End>()

  constructor({ channel, properties }: ServiceDescriptor, parts: readonly object[], transport: Transport) {
    for (const name of Object.keys(properties)) {
      const [owner, rival] = parts.filter((part) => name in part)
      if (rival) throw new Error(`Several parts have ${channel}.${name}`)
      if (owner) this.#owners.set(name, owner as Part)
    }
    this.#transport = transport
  }

  /** Handles one request and sends its reply to `requester`, a window or the main process. */
  async handle(request: RpcRequest, requester: number | undefined, correlationId: string): Promise<void> {
    const reply = (record: RpcReply) => this.#transport.send(requester, correlationId, record)
    try {
      reply({ type: ProxyResponseType.Result, result: await this.#run(request, requester) })
    } catch (failure) {
      try {
        reply({ type: ProxyResponseType.Error, error: serializeError(failure) })
      } catch {
        // A field of the error can't be cloned. Without a reply the caller would wait forever.
        reply({ type: ProxyResponseType.Error, error: serializeErrorBriefly(failure) })
      }
    }
  }

  #run(request: RpcRequest, requester: number | undefined): unknown {
    switch (request.type) {
      case ProxyRequestType.Get:
        return this.#owners.get(request.propKey)?.[request.propKey]
      case ProxyRequestType.Apply:
        return this.#apply(request.propKey, request.args)
      case ProxyRequestType.Subscribe:
        return this.#subscribe(request.propKey, request.subscriptionId, requester)
      case ProxyRequestType.Unsubscribe:
        return this.#subscriptions.get(request.subscriptionId)?.()
    }
  }

  #apply(propKey: string, args: unknown[]): unknown {
    const owner = this.#owners.get(propKey)
    const operation = owner?.[propKey]
    if (typeof operation !== 'function') throw new IpcProxyError(`Remote property [${propKey}] is not a function`)
    return operation.apply(owner, args)
  }

  #subscribe(event: string, subscriptionId: string, requester: number | undefined): void {
    if (this.#subscriptions.has(subscriptionId)) {
      console.error(`[orvelle-ipc] handleSubscribe: already subscribed (${event})`)
      return
    }
    const forward = (...args: unknown[]) => this.#transport.send(requester, subscriptionId, ...args)
    this.#apply('on', [event, forward])
    const end = () => {
      this.#subscriptions.delete(subscriptionId)
      this.#apply('off', [event, forward])
      stopWatching?.()
    }
    const stopWatching = requester === undefined ? undefined : this.#transport.whenGone(requester, end)
    this.#subscriptions.set(subscriptionId, end)
  }
}

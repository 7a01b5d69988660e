import { HostGoneError, IpcProxyError } from './ipc-proxy-error.ts'
import { rebuildError } from './serialized-error.ts'
import type { ServiceDescriptor } from './service-descriptor.ts'
import type { Transport } from './transport.ts'
import { ProxyResponseType, type RpcReply, type RpcRequest } from './wire.ts'

/** Sends a request and returns the channel on which its reply will come. */
export function sendRequest(request: RpcRequest, descriptor: ServiceDescriptor, transport: Transport): string {
  const correlationId = crypto.randomUUID()
  const signed = transport.ownId === undefined ? request : { ...request, requesterWebContentsId: transport.ownId }
  transport.send(descriptor.targetWebContentsId, descriptor.channel, signed, correlationId)
  return correlationId
}

/** Requests a value or a function's result from a service. Throws synchronously if an argument can't be cloned. */
export function sendProxyRequest(
  request: RpcRequest,
  descriptor: ServiceDescriptor,
  transport: Transport,
  timeoutMs?: number,
): Promise<unknown> {
  const { channel, targetWebContentsId: host } = descriptor
  const reportDuration = transport.durations.begin(channel, request.propKey)
  const correlationId = sendRequest(request, descriptor, transport)

  const { promise, resolve, reject } = Promise.withResolvers<unknown>()
  const stopListening = transport.listen(correlationId, (_sender, message) => {
    const reply = message as RpcReply
    if (reply.type === ProxyResponseType.Result) resolve(reply.result)
    else if (reply.type === ProxyResponseType.Error) reject(rebuildError(reply.error))
    else reject(new IpcProxyError(`Unhandled response type [${(reply as { type: unknown }).type}]`))
  })
  const expire = () => reject(new IpcProxyError(`IPC timeout waiting for ${channel}.${request.propKey}`))
  const timer = timeoutMs === undefined ? undefined : setTimeout(expire, timeoutMs)
  const abandon = () => reject(new HostGoneError(`The host of ${channel} ended before it answered ${request.propKey}`))
  const stopWatching = host === undefined ? undefined : transport.whenGone(host, abandon)
  return promise.finally(() => {
    stopWatching?.()
    stopListening()
    clearTimeout(timer)
    reportDuration?.()
  })
}

import type { SerializedError } from './serialized-error.ts'

export const ProxyRequestType = {
  Get: 'get',
  Apply: 'apply',
  Subscribe: 'subscribe',
  Unsubscribe: 'unsubscribe',
} as const
export type ProxyRequestType = (typeof ProxyRequestType)[keyof typeof ProxyRequestType]

export const ProxyResponseType = { Result: 'result', Error: 'error', Next: 'next', Complete: 'complete' } as const
export type ProxyResponseType = (typeof ProxyResponseType)[keyof typeof ProxyResponseType]

/** What a client sends on a service's channel, together with the channel on which it waits for the reply. */
export type RpcRequest = { requesterWebContentsId?: number; propKey: string } & (
  | { type: typeof ProxyRequestType.Get }
  | { type: typeof ProxyRequestType.Apply; args: unknown[] }
  | { type: typeof ProxyRequestType.Subscribe | typeof ProxyRequestType.Unsubscribe; subscriptionId: string }
)

export type RpcReply =
  | { type: typeof ProxyResponseType.Result; result?: unknown }
  | { type: typeof ProxyResponseType.Error; error: SerializedError }

export const relayChannel = 'ipc-relay'
/** Tells every window the WebContents id of a window that closed or crashed. */
export const windowClosedChannel = 'ipc-registry:port-removed'

const requestTypes: ReadonlySet<unknown> = new Set(Object.values(ProxyRequestType))
const replyTypes: ReadonlySet<unknown> = new Set(Object.values(ProxyResponseType))

export const isReply = (message: unknown) => replyTypes.has((message as Partial<RpcReply> | null | undefined)?.type)

/** Whether a request asks for its reply to go to a window other than its sender. Logs a warning if so. */
export function namesAnotherSender(message: unknown, sender: number): boolean {
  if (typeof message !== 'object' || message === null) return false
  const { type, requesterWebContentsId: named } = message as Partial<RpcRequest>
  if (named == null || named === sender || !requestTypes.has(type)) return false
  console.warn(`[orvelle-ipc] dropped a request of window ${sender} that names window ${named} as its sender`)
  return true
}

import type { Scope, End } from '@orvelle/lib-base/scope.ts'
import { pageChannel } from '@orvelle/lib-ipc/process/page-channel.ts'

/** Listens on a plain channel of this page until the scope ends. */
export function listen<Args extends unknown[]>(scope: Scope, channel: string, listener: (...args: Args) => void): End {
  const receive = (_event: unknown, ...args: unknown[]) => listener(...(args as Args))
  pageChannel()?.on(channel, receive)
  return scope.add(() => pageChannel()?.off(channel, receive))
}

import type { Scope } from '@orvelle/lib-base/scope.ts'
import { machine } from '../clients.ts'

/** A network that comes back may have its IPv4 address by so much sooner than its IPv6 address. */
const secondAddressMs = 2000
const isIPv6 = (address: string) => address.includes(':')

/**
 * Waits until the server can't be reached any more from the address from which the machine reached it first, but from another
 * one. Connections that were made before are dead then, which their own ends would notice only after a minute, or a quarter
 * of an hour. Rejects when the scope ends.
 */
export async function untilNetworkChange(scope: Scope, server: string, lookIntervalMs: number): Promise<void> {
  const former = await scope.wait(machine.endsTo(server))
  if (!former) throw new Error('The server is not reached directly, so nothing tells from where')
  let route: string | null = former.own
  for (;;) {
    await scope.sleep(lookIntervalMs)
    const present = await scope.wait(machine.routeOf(former))
    if (present === null || present !== route) {
      const next = await scope.wait(machine.endsTo(server))
      if (!next) continue
      if (isIPv6(next.own) !== isIPv6(former.own)) await scope.sleep(secondAddressMs)
      // A second network may have taken over that also passes on what comes from the first one's address.
      if (!(await scope.wait(machine.endsTo(server, former)))) return
      route = present
    }
  }
}

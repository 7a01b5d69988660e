import { Resolver } from 'node:dns/promises'
import { isIP } from 'node:net'
import type { InstallationSettings } from '@orvelle/lib-ipc/settings/installation-settings.ts'

/** Asks a DNS server for the probe host, bypassing the system's cache. DNS knows neither "localhost" nor addresses. */
export async function probeNetwork({
  networkProbeHost: host,
  networkProbeDnsServer: server,
}: Pick<InstallationSettings, 'networkProbeHost' | 'networkProbeDnsServer'>): Promise<boolean> {
  if (host === 'localhost' || isIP(host)) return true
  const resolver = new Resolver({ tries: 1 })
  if (server) resolver.setServers([server])
  return resolver.resolve4(host).then(
    () => true,
    () => false,
  )
}

import { mainProcess } from './main-process.ts'
import { MainTransport } from './main-transport.ts'
import { pageChannel } from './page-channel.ts'
import { getProcessIdentity } from './process-identity.ts'
import { RenderTransport } from './render-transport.ts'
import type { Transport } from './transport.ts'

let transport: Transport | undefined

/** Returns this process's transport, creating it on first use. */
export function ownTransport(): Transport {
  if (transport) return transport
  const channel = pageChannel()
  transport = channel
    ? new MainTransport(channel, getProcessIdentity().webContentsId)
    : new RenderTransport(mainProcess())
  return transport
}

import { mainProcess } from '../process/main-process.ts'
import { pageChannel } from '../process/page-channel.ts'
import { getProcessIdentity } from '../process/process-identity.ts'
import { MainTransport } from './main-transport.ts'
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

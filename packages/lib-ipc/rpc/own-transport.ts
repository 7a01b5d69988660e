import { pageChannel } from '../process/page-channel.ts'
import { getProcessIdentity } from '../process/process-identity.ts'
import { shellIpc } from '../process/shell-ipc.ts'
import { PageTransport } from './page-transport.ts'
import { RenderTransport } from './render-transport.ts'
import type { Transport } from './transport.ts'

let transport: Transport | undefined

/** Returns this process's transport, creating it on first use. */
export function ownTransport(): Transport {
  if (transport) return transport
  const channel = pageChannel()
  transport = channel ? new PageTransport(channel, getProcessIdentity().webContentsId) : new RenderTransport(shellIpc())
  return transport
}

import { type Client, createProxy } from './create-proxy.ts'
import type { ServiceDescriptor } from './service-descriptor.ts'
import { getWebContentsRegistry, type WebContentsNames } from './web-contents-registry.ts'

interface WindowHostedOptions {
  timeoutMs?: number
  /** The error of a client that finds no window under the name, where a service has its own words for it. */
  missingWindow?: string
}

/** Makes the client factory of a service that the window registered under `name` hosts. */
export function windowHosted<Service>(
  descriptor: ServiceDescriptor<Service>,
  name: string,
  {
    timeoutMs,
    missingWindow = `Cannot create ipc client for ${descriptor.channel}, can't find the webContents.id`,
  }: WindowHostedOptions = {},
): (registry?: Pick<WebContentsNames, 'get'>) => Client<Service> {
  return (registry = getWebContentsRegistry()) => {
    const targetWebContentsId = registry.get(name)
    if (targetWebContentsId === undefined) throw new Error(missingWindow)
    return createProxy({ ...descriptor, targetWebContentsId }, { timeoutMs })
  }
}

import { type Client, createProxy, type TimeLimits } from './create-proxy.ts'
import type { ServiceDescriptor } from './service-descriptor.ts'
import { getWebContentsRegistry, type WebContentsNames } from './web-contents-registry.ts'

interface WindowHostedOptions<Service> extends TimeLimits<Service> {
  /** Overrides the error message for when no window is registered under the name. */
  missingWindow?: string
}

/** Returns the client factory for a service that is hosted by the window registered under `name`. */
export function windowHosted<Service>(
  descriptor: ServiceDescriptor<Service>,
  name: string,
  {
    missingWindow = `Cannot create ipc client for ${descriptor.channel}, can't find the webContents.id`,
    ...limits
  }: WindowHostedOptions<Service> = {},
): (registry?: Pick<WebContentsNames, 'get'>) => Client<Service> {
  return (registry = getWebContentsRegistry()) => {
    const targetWebContentsId = registry.get(name)
    if (targetWebContentsId === undefined) throw new Error(missingWindow)
    return createProxy({ ...descriptor, targetWebContentsId }, limits)
  }
}

import { installation } from './installation.ts'

/** The ICE servers for direct connections between members. The list may be empty. */
export function stunServers(): { urls: string }[] {
  const addresses = installation().settings.stunServers.split(' ').filter(Boolean)
  return addresses.map((urls) => ({ urls }))
}

import type { IncomingHttpHeaders } from 'node:http'
import { isIPv6 } from 'node:net'

/**
 * The address of a client on another machine, as the team server's proxy reports it. An IPv6 client counts by its /64
 * network, in which it can choose any address.
 */
export function clientAddressOf(headers: IncomingHttpHeaders): string | undefined {
  const address = headers['x-forwarded-for']?.toString().replace(/^::ffff:(?=\d+\.)/, '')
  if (address === undefined || !isIPv6(address)) return address
  const [head = [], tail = []] = address.split('::').map((half) => half.split(':').filter(Boolean))
  const zeros = Array<string>(8 - head.length - tail.length).fill('0')
  return [...head, ...zeros, ...tail].slice(0, 4).join(':')
}

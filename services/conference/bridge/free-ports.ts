import { readFileSync } from 'node:fs'

/** Returns the ports of a range that nobody on this machine has taken for UDP, from the lowest. */
export function freePortsIn([first, last]: [first: number, last: number]): number[] {
  const sockets = readFileSync('/proc/net/udp', 'utf8').matchAll(/: [\dA-F]{8}:([\dA-F]{4}) /g)
  const taken = new Set([...sockets].map(([, port]) => parseInt(port!, 16)))
  return Array.from({ length: last - first + 1 }, (_, index) => first + index).filter((port) => !taken.has(port))
}

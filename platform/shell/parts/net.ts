import { networkInterfaces } from 'node:os'

/** Requests of the main process, and whether there is any network beyond this machine. */
export const net = {
  fetch: (input: string | Request, init?: RequestInit) => fetch(input, init),
  isOnline: () => Object.values(networkInterfaces()).some((addresses) => addresses?.some(({ internal }) => !internal)),
}

import { Scope } from '@orvelle/lib-base/scope.ts'
import type { Ends } from '@orvelle/lib-ipc/contracts/app-service.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { untilNetworkChange } from './network-change.ts'

interface Network {
  own: string[]
  /** The address from which the machine's routes lead to the server. */
  route?: string
  /** The other addresses whose packets reach the server along that route. */
  passed?: string[]
}

const [cable, wifi, wifiIPv6] = ['10.0.0.2', '10.0.1.2', 'fd00::2']
const docked: Network = { own: [cable, wifi], route: cable }
const undocked: Network = { own: [wifi], route: wifi }
const nothing: Network = { own: [] }
const both: Network = { own: [wifi, wifiIPv6], route: wifiIPv6 }
let network: Network
vi.mock('../clients.ts', () => ({
  machine: {
    async endsTo(_url: string, { own }: Partial<Ends> = {}) {
      const isPassed = !own || own === network.route || network.passed?.includes(own)
      return network.route && isPassed ? { own: own ?? network.route, server: 'server' } : null
    },
    routeOf: async ({ own }: Ends) => (network.own.includes(own) && network.route) || null,
  },
}))

beforeEach(() => void vi.useFakeTimers({ now: 0 }))
afterEach(() => void vi.useRealTimers())

test.each<[string, Network[], boolean]>([
  ['the cable is pulled and Wi-Fi is there', [docked, undocked], true],
  ['Wi-Fi comes up after the cable was pulled', [docked, nothing, undocked], true],
  ['only the new network does not reach the server', [docked, { own: [wifi] }], false],
  ['the same network comes back', [docked, nothing, docked], false],
  ['the same network comes back, with its IPv4 address first', [both, undocked, both], false],
  ['a cable or a VPN takes over, and takes nothing from the Wi-Fi that stays', [undocked, docked], true],
  [
    'a cable takes over that also leads there from the address of the Wi-Fi',
    [undocked, { ...docked, passed: [wifi] }],
    false,
  ],
  ['that Wi-Fi is turned off later', [undocked, { ...docked, passed: [wifi] }, { own: [cable], route: cable }], true],
])('when %s, the connections are told to be dead or not', async (_what, [first, ...changes], areDead) => {
  network = first!
  const scope = new Scope()
  const onChange = vi.fn()
  untilNetworkChange(scope, 'https://team.example', 1000).then(onChange, () => {})
  await vi.advanceTimersByTimeAsync(5000)
  for (network of changes) await vi.advanceTimersByTimeAsync(2000)
  await vi.advanceTimersByTimeAsync(5000)
  scope.end()
  expect(onChange).toHaveBeenCalledTimes(areDead ? 1 : 0)
})

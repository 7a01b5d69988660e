import { expect, test } from 'vitest'
import { isLocalNetworkHostCandidate } from './local-network.ts'

test.each([
  ...['192.168.1.5', '10.0.0.7', '172.20.1.1', '169.254.3.4', '239.1.1.1', 'fe80::1', '[fd00::2]'].map(
    (address) => ['host', address, true] as const,
  ),
  ...['172.32.0.1', '192.0.2.2', '[2001:db8::1]', '10ab34cd-1.local'].map(
    (address) => ['host', address, false] as const,
  ),
  ['srflx', '192.168.1.5', false],
] as const)('a %s candidate at %s is local: %s', (type, address, isLocal) => {
  expect(isLocalNetworkHostCandidate({ type, address })).toBe(isLocal)
})

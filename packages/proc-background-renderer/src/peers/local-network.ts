type Range = readonly [min: number, max: number]

/** Private, link-local and multicast addresses, by their first two bytes. */
const localIpv4: readonly (readonly [Range, Range])[] = [
  [
    [10, 10],
    [0, 255],
  ],
  [
    [172, 172],
    [16, 31],
  ],
  [
    [192, 192],
    [168, 168],
  ],
  [
    [169, 169],
    [254, 254],
  ],
  [
    [224, 239],
    [0, 255],
  ],
]
/** The same by the first group. */
const localIpv6: readonly Range[] = [
  [0xfc00, 0xfdff],
  [0xfe80, 0xfebf],
  [0xff00, 0xffff],
]

const isIn = (value: number, [min, max]: Range) => value >= min && value <= max

function isLocalNetworkAddress(address: string): boolean {
  // Chromium may hide an address behind a random name, whose leading digits mean nothing.
  if (address.endsWith('.local')) return false
  if (address.includes('.')) {
    const [first = NaN, second = NaN] = address.split('.').map((part) => Number.parseInt(part, 10))
    return localIpv4.some(([firstRange, secondRange]) => isIn(first, firstRange) && isIn(second, secondRange))
  }
  const firstGroup = Number.parseInt(address.replace('[', ''), 16)
  return address.includes(':') && localIpv6.some((range) => isIn(firstGroup, range))
}

/** These candidates are neither sent nor tried. */
export const isLocalNetworkHostCandidate = ({ type, address }: Pick<RTCIceCandidate, 'type' | 'address'>): boolean =>
  type === 'host' && isLocalNetworkAddress(address ?? '')

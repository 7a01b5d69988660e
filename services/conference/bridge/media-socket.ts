import { type Connection, type RTCIceGatherer, StunProtocol, type UdpTransport } from 'werift'

/** Returns what an ICE agent that has gathered its only candidate uses it with, or undefined if no port was free. */
export function protocolOf({ connection }: RTCIceGatherer): StunProtocol | undefined {
  // The agent hands out its sockets only after it has sent something, which is too late to filter what they receive.
  const [protocol] = (connection as Connection)['protocols']
  return protocol instanceof StunProtocol ? protocol : undefined
}

export const socketOf = (gatherer: RTCIceGatherer): UdpTransport | undefined => protocolOf(gatherer)?.transport

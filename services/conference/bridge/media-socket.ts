import { type Connection, type RTCIceGatherer, StunProtocol, type UdpTransport } from 'werift'

/** Returns the socket of an ICE agent that has gathered its only candidate, or undefined if no port was free. */
export function socketOf({ connection }: RTCIceGatherer): UdpTransport | undefined {
  // The agent hands out its sockets only after it has sent something, which is too late to filter what they receive.
  const [protocol] = (connection as Connection)['protocols']
  return protocol instanceof StunProtocol ? protocol.transport : undefined
}

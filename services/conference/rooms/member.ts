import type { Element } from 'ltx'
import type { MemberStream } from '../signalling/member-stream.ts'

/** Someone's place in a room. */
export class Member {
  readonly id: string
  readonly stream: MemberStream
  /** What the member calls the room. */
  readonly roomAddress: string
  /** What it says about itself. */
  presence: Element[] = []

  constructor(stream: MemberStream, roomAddress: string) {
    this.id = stream.access.endpointId
    this.stream = stream
    this.roomAddress = roomAddress
  }

  /** Sends a stanza in the name of someone in the room, or of the room itself. */
  send(stanza: Element, senderId?: string): void {
    stanza.attrs.from = senderId === undefined ? this.roomAddress : `${this.roomAddress}/${senderId}`
    stanza.attrs.to = this.stream.address
    this.stream.send(stanza)
  }
}

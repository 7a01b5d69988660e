import type { Element } from 'ltx'
import type { MemberStream } from '../signalling/member-stream.ts'

/** A member of a room. */
export class Member {
  readonly id: string
  readonly stream: MemberStream
  /** The address under which the member joined the room. */
  readonly roomAddress: string
  /** What the others get of the member's latest presence. */
  presence: Element[] = []
  /** What the member says of its device. Its photo and colour come from the token. */
  profile: Record<string, unknown> | undefined

  constructor(stream: MemberStream, roomAddress: string) {
    this.id = stream.access.endpointId
    this.stream = stream
    this.roomAddress = roomAddress
  }

  /** Sends the member a stanza from another member, or from the room itself. */
  send(stanza: Element, senderId?: string): void {
    stanza.attrs.from = senderId === undefined ? this.roomAddress : `${this.roomAddress}/${senderId}`
    stanza.attrs.to = this.stream.address
    this.stream.send(stanza)
  }
}

import { once } from 'node:events'
import type { Element } from 'ltx'
import { parse } from 'ltx'
import { WebSocket } from 'ws'
import type { Place } from './test-server.ts'

type Matches = (stanza: Element) => boolean

/** A member without a client library, which can also send what no library would. */
export class TestMember {
  readonly place: Place
  readonly room: string
  readonly socket: WebSocket
  /** Every stanza that the member has received. */
  readonly received: Element[] = []
  readonly ended: Promise<unknown>

  private constructor(place: Place, room: string) {
    this.place = place
    this.room = `${room}@${place.mucUrl}`
    this.socket = new WebSocket(`${place.websocketUrl}?room=${room}&token=${place.jwtToken}`, 'xmpp')
    this.socket.on('message', (data) => this.received.push(parse(String(data)) as Element))
    this.ended = new Promise((resolve) => this.socket.once('close', resolve))
  }

  /** Connects and tries to log in. The received stanzas show whether that worked. */
  static async connect(place: Place, room: string): Promise<TestMember> {
    const member = new TestMember(place, room)
    await once(member.socket, 'open')
    const open = `<open xmlns="urn:ietf:params:xml:ns:xmpp-framing" to="${new URL(place.url).host}" version="1.0"/>`
    member.send(open, '<auth xmlns="urn:ietf:params:xml:ns:xmpp-sasl" mechanism="ANONYMOUS"/>')
    const answer = await member.next(({ name }) => name === 'success' || name === 'failure')
    if (answer.name === 'success') {
      member.send(open, '<iq type="set" id="bind"><bind xmlns="urn:ietf:params:xml:ns:xmpp-bind"/></iq>')
    }
    return member
  }

  /** Resolves once the member has joined the room. */
  static async join(place: Place, room: string, presence = ''): Promise<TestMember> {
    const member = await TestMember.connect(place, room)
    member.send(`<presence to="${member.room}/${place.endpointId}">${presence}</presence>`)
    await member.next((stanza) => stanza.attrs.from === `${member.room}/${place.endpointId}`)
    return member
  }

  send(...stanzas: string[]): void {
    for (const stanza of stanzas) this.socket.send(stanza)
  }

  /** Resolves with the focus's offer of a media session. */
  invitation = async (): Promise<Element> =>
    (await this.next((stanza) => stanza.getChild('jingle')?.attrs.action === 'session-initiate')).getChild('jingle')!

  /** Resolves with the first matching stanza, whether already received or still to come. */
  async next(matches: Matches): Promise<Element> {
    for (;;) {
      const found = this.received.find(matches)
      if (found) return found
      await Promise.race([
        once(this.socket, 'message'),
        this.ended.then(() => Promise.reject(new Error(`The connection ended after ${this.received.join('\n')}`))),
      ])
    }
  }
}

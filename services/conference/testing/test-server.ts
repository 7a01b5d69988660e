import { createHmac, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import { ConferenceServer } from '../conference-server.ts'
import type { PublicAddress } from '../focus/session.ts'
import type { ConferenceKind } from '../signalling/access-token.ts'

const encode = (value: unknown): string => Buffer.from(JSON.stringify(value)).toString('base64url')

/** Signs a token as the cloud does. */
export function signToken(claims: Record<string, unknown>, key: string): string {
  const text = `${encode({ alg: 'HS256', typ: 'JWT' })}.${encode(claims)}`
  return `${text}.${createHmac('sha256', key).update(text).digest('base64url')}`
}

/** What the cloud tells a member about one conference of a room. */
export interface Place {
  url: string
  mucUrl: string
  endpointId: string
  confId: string
  configJsUrl: string
  websocketUrl: string
  websocketKeepAliveUrl: string
  jwtToken: string
}

/** Returns a function that grants endpoints in the rooms of the server at this address. */
export const placesAt =
  (host: string, key: string) =>
  (room: string, name: string, kind: ConferenceKind = 'capture', claims = {}): Place => {
    const endpointId = randomBytes(4).toString('hex')
    const user = { id: `user-of-${name}`, name, avatar: '' }
    const exp = Math.floor(Date.now() / 1000) + 3600
    const base = `${host}/${kind}`
    const access = { use: 'conference', conference: kind, room: kind === 'av' ? `av-${room}` : room, endpointId }
    return {
      url: `http://${host}`,
      mucUrl: `conference.${host}`,
      endpointId,
      confId: `${base}/${room}`,
      configJsUrl: `http://${base}/config.js`,
      websocketUrl: `ws://${base}/xmpp-websocket`,
      websocketKeepAliveUrl: `http://${base}/_unlock`,
      jwtToken: signToken({ ...access, context: { user }, exp, ...claims }, key),
    }
  }

/** Starts a conference server on a free port in this process. */
export async function startTestServer(publicAddress?: PublicAddress) {
  const key = randomBytes(16).toString('hex')
  const conferences = new ConferenceServer(key, publicAddress)
  const server = createServer((request, response) => conferences.answer(request, response))
  server.on('upgrade', (request, socket, head) => conferences.connect(request, socket as Socket, head))
  const connections = new Set<Socket>()
  server.on('connection', (socket) => connections.add(socket))
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`

  const close = async () => {
    server.close()
    for (const connection of connections) connection.destroy()
    await once(server, 'close')
  }
  const sign = (claims: Record<string, unknown>, otherKey = key) => signToken(claims, otherKey)
  return { place: placesAt(host, key), sign, close }
}

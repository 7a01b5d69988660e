import { createHmac, timingSafeEqual } from 'node:crypto'

export const conferenceKinds = ['capture', 'av'] as const
export type ConferenceKind = (typeof conferenceKinds)[number]

/** What a token grants: one endpoint in one conference, under one user's name. */
export interface Access {
  kind: ConferenceKind
  /** The conference's name in addresses. */
  conference: string
  /** Until when it lets its holder into the conference, in ms. Who is inside may stay. */
  joinUntil: number
  endpointId: string
  user: { id: string; name: string; avatar: string }
}

/** Verifies a token that the cloud signed with this key for this kind of conference. Returns undefined if invalid. */
export function readAccessToken(token: string, key: string, kind: ConferenceKind): Access | undefined {
  const [, text, body, signature] = /^([\w-]+\.([\w-]+))\.([\w-]+)$/.exec(token) ?? []
  if (!text || !body || !signature) return undefined
  const wanted = createHmac('sha256', key).update(text).digest()
  const given = Buffer.from(signature, 'base64url')
  if (given.length !== wanted.length || !timingSafeEqual(given, wanted)) return undefined

  const claims = JSON.parse(Buffer.from(body, 'base64url').toString()) as Record<string, unknown>
  const { use, conference, room, endpointId, exp } = claims
  if (use !== 'conference' || conference !== kind || typeof exp !== 'number' || exp * 1000 <= Date.now())
    return undefined
  if (typeof room !== 'string' || typeof endpointId !== 'string' || !/^\w+$/.test(endpointId)) return undefined
  const { user = {} } = (claims.context ?? {}) as { user?: Record<string, unknown> }
  const textOf = (value: unknown) => (typeof value === 'string' ? value : '')
  return {
    kind,
    conference: room,
    joinUntil: exp * 1000,
    endpointId,
    user: { id: textOf(user.id), name: textOf(user.name), avatar: textOf(user.avatar) },
  }
}

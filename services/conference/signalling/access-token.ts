import { createHmac, timingSafeEqual } from 'node:crypto'

export const conferenceKinds = ['capture', 'av'] as const
export type ConferenceKind = (typeof conferenceKinds)[number]

/** What a token allows: one place in one conference, under one person's name. */
export interface Access {
  /** The conference's name in addresses. */
  conference: string
  endpointId: string
  user: { id: string; name: string; avatar: string }
}

/** Reads a token that the cloud signed with this key for a conference of this kind; nothing if it isn't good now. */
export function readAccessToken(token: string, key: string, kind: ConferenceKind): Access | undefined {
  const [, text, body, seal] = /^([\w-]+\.([\w-]+))\.([\w-]+)$/.exec(token) ?? []
  if (!text || !body || !seal) return undefined
  const wanted = createHmac('sha256', key).update(text).digest()
  const given = Buffer.from(seal, 'base64url')
  if (given.length !== wanted.length || !timingSafeEqual(given, wanted)) return undefined

  const claims = JSON.parse(Buffer.from(body, 'base64url').toString()) as Record<string, unknown>
  const { use, conference, room, endpointId, exp } = claims
  if (use !== 'conference' || conference !== kind || typeof exp !== 'number' || exp * 1000 <= Date.now())
    return undefined
  if (typeof room !== 'string' || typeof endpointId !== 'string' || !/^\w+$/.test(endpointId)) return undefined
  const user = (claims.user ?? {}) as Record<string, unknown>
  const textOf = (value: unknown) => (typeof value === 'string' ? value : '')
  return {
    conference: kind === 'av' ? `av-${room}` : room,
    endpointId,
    user: { id: textOf(user.id), name: textOf(user.name), avatar: textOf(user.avatar) },
  }
}

import { createHmac, timingSafeEqual } from 'node:crypto'

type Claims = Record<string, unknown>

const encode = (value: string | Buffer) => Buffer.from(value).toString('base64url')

/** Signs and verifies JSON Web Tokens (HS256) with one key. */
export class SignedTokens {
  readonly #key: string

  constructor(key: string) {
    this.#key = key
  }

  /** Without a lifetime the token never expires. */
  sign(claims: Claims, lifetimeSeconds?: number): string {
    const now = Math.floor(Date.now() / 1000)
    const end = lifetimeSeconds === undefined ? {} : { exp: now + lifetimeSeconds }
    const text = `${encode('{"alg":"HS256","typ":"JWT"}')}.${encode(JSON.stringify({ ...claims, iat: now, ...end }))}`
    return `${text}.${encode(this.#sign(text))}`
  }

  /** Returns the claims of a token if we signed it for this use and it hasn't expired. */
  read(token: string, use: string): Claims | undefined {
    const [, text, body, signature] = /^([\w-]+\.([\w-]+))\.([\w-]+)$/.exec(token) ?? []
    if (!text || !body || !signature) return undefined
    const wanted = this.#sign(text)
    const given = Buffer.from(signature, 'base64url')
    if (given.length !== wanted.length || !timingSafeEqual(given, wanted)) return undefined
    const claims = JSON.parse(Buffer.from(body, 'base64url').toString()) as Claims
    const isOver = typeof claims.exp === 'number' && claims.exp * 1000 <= Date.now()
    return claims.use === use && !isOver ? claims : undefined
  }

  #sign(text: string): Buffer {
    return createHmac('sha256', this.#key).update(text).digest()
  }
}

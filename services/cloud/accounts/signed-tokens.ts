import { createHmac, timingSafeEqual } from 'node:crypto'

type Claims = Record<string, unknown>

const encode = (value: string | Buffer) => Buffer.from(value).toString('base64url')

/** Makes and checks JSON Web Tokens (HS256) under one key. */
export class SignedTokens {
  readonly #key: string

  constructor(key: string) {
    this.#key = key
  }

  /** Without a lifetime the token is good for ever. */
  sign(claims: Claims, lifetimeSeconds?: number): string {
    const now = Math.floor(Date.now() / 1000)
    const end = lifetimeSeconds === undefined ? {} : { exp: now + lifetimeSeconds }
    const text = `${encode('{"alg":"HS256","typ":"JWT"}')}.${encode(JSON.stringify({ ...claims, iat: now, ...end }))}`
    return `${text}.${encode(this.#sign(text))}`
  }

  /** The claims of a token that was signed here for this use and hasn't run out. */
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

import { readCookies } from '../core/page.ts'

export interface CookieOptions {
  secure?: boolean | undefined
  /** The cookie is sent from other sites too, and kept apart for each of them. */
  partitioned?: boolean | undefined
  domain?: string | undefined
}

export function writeCookie(name: string, value: string, lifetimeMs: number, options: CookieOptions): void {
  const { secure, partitioned, domain } = options
  document.cookie = [
    `${name}=${value}`,
    `expires=${new Date(Date.now() + lifetimeMs).toUTCString()}`,
    'path=/',
    partitioned ? 'samesite=none;partitioned' : 'samesite=strict',
    domain && `domain=${domain}`,
    secure && 'secure',
  ]
    .filter(Boolean)
    .join(';')
}

export function canKeepCookie(options: CookieOptions): boolean {
  const name = `_tv_test_${crypto.randomUUID()}`
  writeCookie(name, 'test', 60_000, options)
  const isKept = readCookies(name).length > 0
  writeCookie(name, '', 0, options)
  return isKept
}

/** The shortest ending of the page's host name for which the browser takes a cookie. */
export function currentSite(): string | undefined {
  const labels = location.hostname.split('.')
  const endings = labels.map((_, count) => labels.slice(-count - 1).join('.'))
  return endings.find((domain) => canKeepCookie({ domain }))
}

import type { IncomingHttpHeaders } from 'node:http'

const applicationOrigin = 'http://orvelle.localhost'

/**
 * Whether a request may come in: the address must be this machine's own (a foreign name that was pointed here isn't),
 * and a web page must be the application's or the server's own. Programs that are no browser name no origin.
 */
export function mayEnter({ host = '', origin }: IncomingHttpHeaders, port: number): boolean {
  if (host !== `127.0.0.1:${port}` && host !== `localhost:${port}`) return false
  return origin === undefined || origin === applicationOrigin || origin === `http://${host}`
}

/** What the application's pages need to read the answers of this other origin. */
export function crossOriginHeaders(headers: IncomingHttpHeaders): Record<string, string> {
  if (!headers.origin) return {}
  return {
    'Access-Control-Allow-Origin': headers.origin,
    'Access-Control-Allow-Credentials': 'true',
    'Access-Control-Allow-Headers': headers['access-control-request-headers'] ?? '',
    'Access-Control-Allow-Methods': 'GET, POST, PUT, PATCH, DELETE',
    'Access-Control-Expose-Headers': 'ETag',
    'Access-Control-Max-Age': '3600',
    Vary: 'Origin',
  }
}

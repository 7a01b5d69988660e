import type { IncomingHttpHeaders } from 'node:http'

const applicationOrigin = 'http://orvelle.localhost'

/**
 * Whether a request may come in. Its Host must be one of the server's own origins, which defeats DNS rebinding, and a
 * web page must be the application's or the server's own. Programs other than browsers send no Origin.
 */
export function mayEnter({ host, origin }: IncomingHttpHeaders, ownOrigins: string[]): boolean {
  const ownOrigin = ownOrigins.find((own) => new URL(own).host === host)
  return ownOrigin !== undefined && [undefined, applicationOrigin, ownOrigin].includes(origin)
}

/** The CORS headers that let the application's pages read our responses. */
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

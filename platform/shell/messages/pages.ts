import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { RequestListener, ServerResponse } from 'node:http'
import path from 'node:path'
import { pipeline } from 'node:stream'

/** The origin of all pages. It doesn't depend on the instance's port, because storage is keyed by origin. */
export const pagesOrigin = 'http://orvelle.localhost'

const contentTypes: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.gif': 'image/gif',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.mp3': 'audio/mpeg',
  '.mp4': 'video/mp4',
  '.ogg': 'audio/ogg',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.wasm': 'application/wasm',
  '.wav': 'audio/wav',
  '.webm': 'video/webm',
  '.webp': 'image/webp',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
}

let source: RequestListener | undefined

/** Sets the source of the pages: a folder, or a development server's request listener. */
export function servePages(from: string | RequestListener): void {
  source = typeof from === 'string' ? (request, response) => void serveFile(from, request.url!, response) : from
}

export const answerFromPages: RequestListener = (request, response) => {
  if (source) source(request, response)
  else response.writeHead(404).end()
}

/** Responds with the file at that address inside the folder, or with 404. */
export async function serveFile(folder: string, address: string, response: ServerResponse): Promise<void> {
  const file = fileOf(folder, address)
  const found = file ? await stat(file).catch(() => undefined) : undefined
  if (response.destroyed) return // The page has closed meanwhile.
  if (!found?.isFile()) {
    response.writeHead(404).end()
    return
  }
  response.writeHead(200, {
    'content-type': contentTypes[path.extname(file!).toLowerCase()] ?? 'application/octet-stream',
    'content-length': found.size,
    // Built assets have content hashes in their names, so Chromium may cache them and their compiled code across
    // starts.
    'cache-control': address.startsWith('/assets/') ? 'max-age=31536000, immutable' : 'no-cache',
    'last-modified': found.mtime.toUTCString(),
  })
  pipeline(createReadStream(file!), response, () => {}) // A read error aborts the response.
}

function fileOf(folder: string, address: string): string | undefined {
  try {
    return path.join(folder, path.normalize(decodeURIComponent(new URL(address, pagesOrigin).pathname)))
  } catch {
    return undefined // Malformed address.
  }
}

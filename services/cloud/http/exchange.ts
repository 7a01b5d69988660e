import type { IncomingMessage, ServerResponse } from 'node:http'
import { RequestError } from './request-error.ts'

/** A request with its response. */
export interface Exchange {
  request: IncomingMessage
  response: ServerResponse
  url: URL
  /** Absent for a client on this machine. */
  clientAddress: string | undefined
}

/** In bytes. Only pictures, from signed-in users, may be larger than an ordinary request. */
export const largestBody = 1024 * 1024
export const largestUpload = 16 * 1024 * 1024

export async function readBody(request: IncomingMessage, maxBytes = largestBody): Promise<Buffer> {
  const parts: Buffer[] = []
  let size = 0
  for await (const part of request as AsyncIterable<Buffer>) {
    size += part.length
    if (size > maxBytes) throw new RequestError('INVALID_ARGUMENT', 'The request is too large')
    parts.push(part)
  }
  return Buffer.concat(parts)
}

export async function readText(request: IncomingMessage): Promise<string> {
  return (await readBody(request)).toString()
}

export function sendJson(response: ServerResponse, value: unknown, status = 200): void {
  response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(value))
}

import type { IncomingMessage, ServerResponse } from 'node:http'
import type { BodyBudget } from '../limits/body-budget.ts'
import { RequestError } from './request-error.ts'

/** A request with its response. */
export interface Exchange {
  request: IncomingMessage
  response: ServerResponse
  url: URL
  /** Absent for a client on this machine. */
  clientAddress: string | undefined
  bodies: BodyBudget
}

/** In bytes. Only pictures may be larger. */
export const largestBody = 1024 * 1024

type Incoming = Pick<Exchange, 'request' | 'clientAddress' | 'bodies'>

export async function readBody({ request, clientAddress, bodies }: Incoming, maxBytes = largestBody): Promise<Buffer> {
  const parts: Buffer[] = []
  let size = 0
  try {
    for await (const part of request as AsyncIterable<Buffer>) {
      bodies.take(clientAddress, part.length)
      size += part.length
      if (size > maxBytes) throw new RequestError('INVALID_ARGUMENT', 'The request is too large')
      parts.push(part)
    }
    return Buffer.concat(parts)
  } catch (error) {
    throw request.complete || error instanceof RequestError ? error : unfinished
  } finally {
    bodies.release(clientAddress, size)
  }
}

const unfinished = new RequestError('INVALID_ARGUMENT', 'The request has no end')

export async function readText(incoming: Incoming): Promise<string> {
  return (await readBody(incoming)).toString()
}

export function sendJson(response: ServerResponse, value: unknown, status = 200): void {
  response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(value))
}

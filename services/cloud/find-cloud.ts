import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import { get } from '@orvelle/lib-base/node-http.ts'
import type { Exchange } from './http/exchange.ts'
import { keyFor } from './store/key-file.ts'

/** Our own server responds within this time even on a busy machine. */
const timeoutMs = 10_000

const proofOf = (secret: string, question: string) => keyFor(question, keyFor('who-is-there', secret))

/**
 * Finds the cloud that runs on this port with the same secret. Returns undefined if the port is free. `ended` resolves
 * when that server exits.
 */
export async function findCloud(port: number, secret: string): Promise<{ ended: Promise<void> } | undefined> {
  const question = randomUUID()
  const request = get(`http://127.0.0.1:${port}/who-is-there?question=${question}`)
  const timeout = { signal: AbortSignal.timeout(timeoutMs) }
  try {
    const [answer] = (await once(request, 'response', timeout)) as [IncomingMessage]
    const ended = new Promise<void>((resolve) => answer.on('error', () => undefined).on('close', resolve))
    await once(answer, 'readable', timeout) // comes for an empty answer too
    if (String(answer.read()) === proofOf(secret, question)) {
      answer.resume()
      return { ended }
    }
  } catch (error) {
    if (['ECONNREFUSED', 'ECONNRESET'].includes(String((error as NodeJS.ErrnoException).code))) return undefined
  }
  request.on('error', () => undefined).destroy()
  throw new Error(`port ${port} belongs to another program, or to a cloud with other data`)
}

/** Proves that this server has the secret, and keeps the response open until the server exits. */
export function answerWhoIsThere({ response, url, clientAddress }: Exchange, secret: string): boolean {
  if (url.pathname !== '/who-is-there' || clientAddress !== undefined) return false
  response.writeHead(200).write(proofOf(secret, url.searchParams.get('question') ?? ''))
  return true
}

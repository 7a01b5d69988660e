import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { get, type IncomingMessage } from 'node:http'
import type { Exchange } from './http/exchange.ts'
import { keyFor } from './store/key-file.ts'

/** Any server of ours answers within this time, however busy the machine is. */
const patienceMs = 10_000

const proofOf = (secret: string, question: string) => keyFor(question, keyFor('who-is-there', secret))

/**
 * The cloud that runs on this port with the secret of the asker's own folder; nothing when nobody is there. `ended`
 * comes when it has gone.
 */
export async function findCloud(port: number, secret: string): Promise<{ ended: Promise<void> } | undefined> {
  const question = randomUUID()
  const request = get(`http://127.0.0.1:${port}/who-is-there?question=${question}`)
  const patience = { signal: AbortSignal.timeout(patienceMs) }
  try {
    const [answer] = (await once(request, 'response', patience)) as [IncomingMessage]
    const ended = new Promise<void>((resolve) => answer.on('error', () => undefined).on('close', resolve))
    await once(answer, 'readable', patience) // comes for an empty answer too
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

/** Proves which secret this server works with, and keeps the answer open for as long as it runs. */
export function answerWhoIsThere({ response, url, clientAddress }: Exchange, secret: string): boolean {
  if (url.pathname !== '/who-is-there' || clientAddress !== undefined) return false
  response.writeHead(200).write(proofOf(secret, url.searchParams.get('question') ?? ''))
  return true
}

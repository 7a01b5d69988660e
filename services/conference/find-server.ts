import { createHmac, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { get } from '@orvelle/lib-base/node-http.ts'

const proofOf = (key: string, question: string) =>
  createHmac('sha256', key).update(`conference-server ${question}`).digest('hex')

/**
 * Finds the server that runs at this address with the same key. Returns undefined if the port is free. `ended` resolves
 * when that server exits.
 */
export async function findServer(
  host: string,
  port: number,
  key: string,
): Promise<{ ended: Promise<void> } | undefined> {
  const question = randomUUID()
  const request = get(`http://${host}:${port}/who-is-there?question=${question}`)
  let answer: IncomingMessage
  let proof: Buffer
  try {
    ;[answer] = (await once(request, 'response')) as [IncomingMessage]
    ;[proof] = (await once(answer, 'data')) as [Buffer]
  } catch (error) {
    if (['ECONNREFUSED', 'ECONNRESET'].includes(String((error as NodeJS.ErrnoException).code))) return undefined
    throw error
  }
  if (proof.toString() !== proofOf(key, question)) {
    request.destroy()
    throw new Error(`port ${port} belongs to another program, or to a server with another key`)
  }
  const ended = new Promise<void>((resolve) => {
    answer.resume().on('error', () => undefined)
    answer.on('close', resolve)
  })
  return { ended }
}

/** Proves that this server has the key, and keeps the response open until the server exits. */
export function answerWhoIsThere({ url = '' }: IncomingMessage, response: ServerResponse, key: string): boolean {
  const question = /^\/who-is-there\?question=([\w-]+)$/.exec(url)?.[1]
  if (!question) return false
  response.writeHead(200).write(proofOf(key, question))
  return true
}

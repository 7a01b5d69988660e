import { findRunningServer } from '@orvelle/services-common/find-running-server.ts'
import type { Exchange } from './http/exchange.ts'
import { keyFor } from './store/key-file.ts'

const proofOf = (secret: string, question: string) => keyFor(question, keyFor('who-is-there', secret))

/** Finds the cloud that runs on this port with the same secret. */
export const findCloud = (port: number, secret: string) =>
  findRunningServer(port, (question) => proofOf(secret, question))

/** Proves that this server has the secret, and keeps the response open until the server exits. */
export function answerWhoIsThere({ response, url, clientAddress }: Exchange, secret: string): boolean {
  if (url.pathname !== '/who-is-there' || clientAddress !== undefined) return false
  response.writeHead(200).write(proofOf(secret, url.searchParams.get('question') ?? ''))
  return true
}

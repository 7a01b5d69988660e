import { createHmac } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { findRunningServer } from '@orvelle/services-common/find-running-server.ts'

const proofOf = (key: string, question: string) =>
  createHmac('sha256', key).update(`conference-server ${question}`).digest('hex')

/** Finds the server that runs on this port with the same key. */
export const findServer = (port: number, key: string) => findRunningServer(port, (question) => proofOf(key, question))

/** Proves that this server has the key, and keeps the response open until the server exits. */
export function answerWhoIsThere({ url = '' }: IncomingMessage, response: ServerResponse, key: string): boolean {
  const question = /^\/who-is-there\?question=([\w-]+)$/.exec(url)?.[1]
  if (!question) return false
  response.writeHead(200).write(proofOf(key, question))
  return true
}

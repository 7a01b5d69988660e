import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import { isRetryableHttpStatus } from '@orvelle/lib-ipc/helpers/is-retryable-http-status.ts'
import { retryWithBackoff } from '@orvelle/lib-ipc/helpers/retry.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { ORVELLE_VERSION } from '@orvelle/lib-ipc/process/build-environment.ts'
import { installation } from '@orvelle/lib-ipc/settings/installation.ts'
import { ownCloudAddress } from '@orvelle/lib-ipc/settings/own-cloud-address.ts'
import * as v from 'valibot'
import { isDevelopmentProject } from '../firebase-app.ts'
import { identityToken } from '../functions/identity-token.ts'

const logger = rootLogger.namespace('quenth-client')
const taskName = '[QUENTH]'

const backendAnswer = v.object({ api_host: v.pipe(v.string(), v.nonEmpty()) })
const transcribedRoom = v.object({ auto_start_transcription: v.literal(true) })

type User = Pick<UserProfile, 'uid'>

/** Asks the product API which host keeps the room's metadata, and then that host. */
export async function shouldAutoStartTranscription(user: User, orvelleId: string): Promise<boolean> {
  const { settings } = installation()
  const api = (isDevelopmentProject ? settings.devProductApiUrl : settings.productApiUrl) || ownCloudAddress(settings)
  if (!api) return false
  const room = `api/unstable/orvelle/${encodeURIComponent(orvelleId)}`

  const lookup = await requestRoomMetadataApi(`${api}/${room}/backend`, user)
  if (lookup.status === 404) {
    logger.info('No Tolvane backend found', { orvelleId })
    return false
  }
  if (!lookup.ok) throw new Error(`Cannot fetch Tolvane backend: ${lookup.status} ${await lookup.text()}`)
  const backend: unknown = await lookup.json()
  if (!v.is(backendAnswer, backend)) throw new Error('Invalid hostname returned for TV backend')

  const answer = await requestRoomMetadataApi(`${originOf(backend.api_host)}/${room}/metadata`, user)
  if (!answer.ok) throw new Error(`Cannot fetch Tolvane metadata: ${await answer.text()}`)
  const startsByItself = v.is(transcribedRoom, await answer.json())
  logger.info('Tolvane Metadata', { auto_start_transcription: startsByItself })
  return startsByItself
}

/** The request carries the user's token, so plain HTTP is for the loopback only. */
const originOf = (host: string) =>
  `${/^(localhost|127\.0\.0\.1|\[::1\])(:\d+)?$/.test(host) ? 'http' : 'https'}://${host}`

async function requestRoomMetadataApi(address: string, user: User): Promise<Response> {
  const headers = { 'orvelle-id-token': await identityToken(user) }
  const query = new URLSearchParams({ 'orvelle-version': ORVELLE_VERSION })
  const ask = async () => {
    logger.info(`${taskName} GET ${address}`)
    const answer = await fetch(`${address}?${query}`, { headers })
    const { ok, status, statusText } = answer
    // A room that the API doesn't know is the usual case.
    if (!ok && status !== 404) logger.warn(`${taskName} failed`, { status, statusText })
    return answer
  }
  return retryWithBackoff(ask, (answer) => !isRetryableHttpStatus(answer), { numAttempts: 3, taskName })
}

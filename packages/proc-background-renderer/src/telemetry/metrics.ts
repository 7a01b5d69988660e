import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import type { OrvelleRecord } from '@orvelle/lib-ipc/contracts/types/rooms.ts'
import type { SessionUser } from '@orvelle/lib-ipc/contracts/types/session.ts'
import { VERSION_LABEL } from '@orvelle/lib-ipc/helpers/app-constants.ts'
import { getOSNameAndVersion } from '@orvelle/lib-ipc/helpers/os-info.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { OPERATING_SYSTEM } from '@orvelle/lib-ipc/process/build-environment.ts'
import type { callAuthenticatedCloudFunction } from '../cloud/functions/cloud-functions.ts'

export const logger = rootLogger.namespace('metrics-service')

export type PostMetrics = typeof callAuthenticatedCloudFunction

export interface MeasuredSession {
  profile: Pick<UserProfile, 'uid'>
  orvelle: Pick<OrvelleRecord, 'id'>
  /** The live record: the conferences fill in its endpoint ids later. */
  localUser: Pick<SessionUser, 'jid' | 'avJid'>
}

export const installationFields = () => ({
  orvelleVersion: VERSION_LABEL,
  platform: OPERATING_SYSTEM,
  osVersion: getOSNameAndVersion(),
})

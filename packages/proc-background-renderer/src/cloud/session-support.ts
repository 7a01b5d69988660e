import type { SessionFeedbackRecord } from '@orvelle/lib-ipc/contracts/types/session.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { addDoc, deleteField, FieldPath, serverTimestamp, updateDoc } from 'firebase/firestore'
import { collectionAt, documentAt } from './stored.ts'

const logger = rootLogger.namespace('firebase')

export async function collectSessionFeedback(feedback: SessionFeedbackRecord): Promise<void> {
  try {
    await addDoc(collectionAt('session-feedback'), feedback)
  } catch (error) {
    logger.report(`Unable to collect session feedback: ${String(error)}`, error)
  }
}

/** Tells the cloud that this endpoint still uses its allocation in the room's conferences. */
export async function keepAliveResourceAllocation(orvelleId: string, endpointId: string): Promise<void> {
  const resources = documentAt('session-resources', orvelleId)
  await updateDoc(resources, new FieldPath(endpointId, 'seen'), serverTimestamp())
}

/** Releases the endpoint's allocation. */
export async function cleanupResourceAllocation(orvelleId: string, endpointId: string): Promise<void> {
  try {
    await updateDoc(documentAt('session-resources', orvelleId), new FieldPath(endpointId), deleteField())
  } catch (error) {
    logger.report('Failed to delete resource allocation', error, { orvelleId, endpointId })
  }
}

import { LocalStorageKey } from './local-storage-key.ts'
import { readStoredNumber, storeString } from './stored-values.ts'

const recentMs = 120_000

/** In milliseconds since 1970. */
export function setLastLogSubmissionTime(time: number): void {
  storeString(LocalStorageKey.USER_LOG_SUBMISSION_TIMESTAMP, String(time))
}

const getLastLogSubmissionTime = () => readStoredNumber(LocalStorageKey.USER_LOG_SUBMISSION_TIMESTAMP)

/** Whether another upload would only repeat the last one. */
export function wereLogsSentRecently(): boolean {
  const time = getLastLogSubmissionTime()
  return !!time && Date.now() - time < recentMs
}

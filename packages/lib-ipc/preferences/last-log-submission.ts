import { LocalStorageKey } from './local-storage-key.ts'
import { readStoredNumber, storeText } from './stored-text.ts'

/** In milliseconds since 1970. */
export function setLastLogSubmissionTime(time: number): void {
  storeText(LocalStorageKey.USER_LOG_SUBMISSION_TIMESTAMP, String(time))
}

export const getLastLogSubmissionTime = () => readStoredNumber(LocalStorageKey.USER_LOG_SUBMISSION_TIMESTAMP)
